import type { PageBridge } from '../src/page-bridge';

export interface BridgeSettings {
  token: string;
  pageOrigin: string;
  /** Channel on which the host decides about screen captures. */
  captureChannel: string;
  /** The host accepts no larger message; an oversized one would break the connection for all others. */
  maxMessageBytes: number;
}

/** Chromium's own; the DOM's types do not know it. */
declare class MediaStreamTrackGenerator extends MediaStreamTrack {
  constructor(init: { kind: 'video' });
  readonly writable: WritableStream<VideoFrame>;
}

/** The host's answer to a granted capture; see `CaptureRequests`. */
interface GrantedCapture {
  id: number;
  surface: 'monitor' | 'window' | 'frames';
}

interface RawFrame {
  width: number;
  height: number;
  pixels: Uint8Array<ArrayBuffer>;
}

interface Codec {
  packFrame(value: unknown): Uint8Array;
  unpackFrame(frame: Uint8Array): unknown;
}

/**
 * The page's end of the bridge. Runs in the page's own world before any of its scripts, sent there as source text,
 * so it uses nothing from outside itself. It keeps what it needs of the platform, since page scripts may replace it.
 */
export function installBridge(settings: BridgeSettings, codec: Codec): PageBridge {
  const { token, pageOrigin, captureChannel, maxMessageBytes } = settings;
  const { packFrame, unpackFrame } = codec;
  const Socket = WebSocket;
  const Request = XMLHttpRequest;
  const setHeader = Request.prototype.setRequestHeader;
  const sendFrame = Socket.prototype.send;
  const { apply } = Reflect;
  const OPEN = Socket.OPEN;
  const FRAME_MS = 33;
  const RECONNECT_DELAY_MS = 200;
  /** How long after a click or key press a page may still ask for a capture. */
  const GESTURE_MS = 5000;

  const pending = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  let nextId = 1;
  let socket: WebSocket;
  let waiting: Uint8Array[] = [];

  const receive = (data: ArrayBuffer) => {
    const [kind, first, ...rest] = unpackFrame(new Uint8Array(data)) as [string, unknown, ...unknown[]];
    if (kind === 'event') {
      for (const listener of [...(listeners.get(first as string) ?? [])]) {
        try {
          listener(...(rest[0] as unknown[]));
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const call = pending.get(first as number);
    pending.delete(first as number);
    if (rest[0]) call?.resolve(rest[1]);
    else call?.reject(new Error(rest[1] as string));
  };

  const connect = () => {
    socket = new Socket(`${pageOrigin.replace('http', 'ws')}/.bridge/${token}`);
    socket.binaryType = 'arraybuffer';
    socket.onopen = () => {
      for (const frame of waiting) apply(sendFrame, socket, [frame]);
      waiting = [];
    };
    socket.onmessage = (event) => receive(event.data);
    socket.onclose = () => {
      for (const call of pending.values()) call.reject(new Error('The connection to the application broke.'));
      pending.clear();
      waiting = [];
      setTimeout(connect, RECONNECT_DELAY_MS);
    };
  };
  connect();

  const transmit = (message: unknown[]) => {
    const frame = packFrame(message);
    if (frame.length > maxMessageBytes) throw new RangeError('The message is too large.');
    if (socket.readyState === OPEN) apply(sendFrame, socket, [frame]);
    else waiting.push(frame);
  };

  const invoke: PageBridge['invoke'] = (channel, ...args) =>
    new Promise((resolve, reject) => {
      const id = nextId++;
      transmit(['call', id, channel, args]);
      pending.set(id, { resolve, reject });
    });

  const sendSync: PageBridge['sendSync'] = (channel, ...args) => {
    const request = new Request();
    request.open('POST', `${pageOrigin}/.bridge`, false);
    apply(setHeader, request, ['x-bridge-token', token]);
    // A synchronous request can only read text; this character set leaves every byte as it is.
    request.overrideMimeType('text/plain; charset=x-user-defined');
    request.send(packFrame([channel, args]) as Uint8Array<ArrayBuffer>);
    if (request.status !== 200) return null;
    const text = request.responseText;
    const bytes = new Uint8Array(text.length);
    for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index) & 0xff;
    return unpackFrame(bytes);
  };

  let lastGesture = Number.NEGATIVE_INFINITY;
  const now = performance.now.bind(performance);
  for (const type of ['pointerdown', 'pointerup', 'keydown']) {
    window.addEventListener(
      type,
      (event) => {
        if (event.isTrusted) lastGesture = now();
      },
      { capture: true, passive: true },
    );
  }

  const most = (wish?: ConstrainULong) => (typeof wish === 'object' && wish.max) || Number.POSITIVE_INFINITY;

  /**
   * A source that the engine cannot reach, drawn from the host's pictures until its track is stopped. Before the first
   * picture the track would refuse all wishes for its size, and it cuts off what exceeds them.
   */
  const streamFrames = (id: number, wishes: MediaTrackConstraints): Promise<MediaStreamTrack> =>
    new Promise((resolve, reject) => {
      const track = new MediaStreamTrackGenerator({ kind: 'video' });
      const writer = track.writable.getWriter();
      let isReady = false;
      const pump = async () => {
        while (track.readyState === 'live') {
          const begin = now();
          const frame = (await invoke(captureChannel, 'frame', id)) as RawFrame | null;
          if (!frame) break;
          const { width, height, pixels } = frame;
          const limits = isReady ? track.getConstraints() : wishes;
          const scale = Math.min(1, most(limits.width) / width, most(limits.height) / height);
          await writer.write(
            new VideoFrame(pixels, {
              format: 'BGRX',
              codedWidth: width,
              codedHeight: height,
              displayWidth: Math.round(width * scale),
              displayHeight: Math.round(height * scale),
              timestamp: Math.round(begin * 1000),
            }),
          );
          if (!isReady && track.getSettings().width) {
            await track.applyConstraints(wishes);
            isReady = true;
            resolve(track);
          }
          const spent = now() - begin;
          // Large pictures or a slow computer must not keep the page from everything else.
          await new Promise((resolve) => setTimeout(resolve, Math.max(FRAME_MS - spent, spent)));
        }
      };
      pump()
        .catch(() => {})
        .finally(() => {
          reject(new DOMException('Could not start video source', 'NotReadableError'));
          writer.close().catch(() => {});
          invoke(captureChannel, 'end', id).catch(() => {});
        });
    });

  // The engine grants captures without asking anybody: the host asks its own handler and names the source.
  const getDisplayMedia = MediaDevices.prototype.getDisplayMedia;
  const capture = async function (this: MediaDevices, options: DisplayMediaStreamOptions = {}) {
    const request = {
      userGesture: now() - lastGesture < GESTURE_MS,
      videoRequested: options.video !== false,
      audioRequested: Boolean(options.audio),
    };
    const granted = (await invoke(captureChannel, 'begin', request)) as GrantedCapture | null;
    if (!granted) throw new DOMException('Permission denied', 'NotAllowedError');
    const { id, surface } = granted;
    const video = typeof options.video === 'object' ? options.video : {};
    if (surface === 'frames') return new MediaStream([await streamFrames(id, video)]);
    try {
      return await apply(getDisplayMedia, this, [
        {
          ...options,
          audio: false,
          video: { ...video, displaySurface: surface },
          monitorTypeSurfaces: surface === 'window' ? 'exclude' : 'include',
        },
      ]);
    } finally {
      await invoke(captureChannel, 'end', id).catch(() => {});
    }
  };
  Object.defineProperty(MediaDevices.prototype, 'getDisplayMedia', {
    value: capture,
    writable: false,
    configurable: false,
  });

  // The application opens windows by itself; the host would close this one.
  Object.defineProperty(window, 'open', { value: () => null, writable: false, configurable: false });

  const freeze = (value: unknown): void => {
    if ((typeof value !== 'object' && typeof value !== 'function') || value === null) return;
    if (Object.isFrozen(value)) return;
    Object.freeze(value);
    for (const key of Object.getOwnPropertyNames(value)) freeze((value as Record<string, unknown>)[key]);
  };

  return {
    invoke,
    sendSync,
    send: (channel, ...args) => transmit(['send', channel, args]),
    on(channel, listener) {
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(listener));
      return () => void all.delete(listener);
    },
    expose(name, api) {
      freeze(api);
      Object.defineProperty(window, name, {
        value: api,
        enumerable: true,
        writable: false,
        configurable: false,
      });
    },
  };
}

/** Frames inside a page get no bridge, and no way around the host's decision about captures. */
export function lockFrame(): void {
  Object.defineProperty(MediaDevices.prototype, 'getDisplayMedia', {
    value: undefined,
    writable: false,
    configurable: false,
  });
}

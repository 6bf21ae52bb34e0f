/*
 * Plays the desktop platform for tests and keeps its state in fields instead of touching the
 * system. Tests take the system's side: they raise events with emit, reach the host's handlers
 * with call and set fields such as hasTray or hasKeyring to choose how a request ends. What the
 * host did can be read back from fields such as sent, boxes or openedUrls. Windows and application
 * are linked: a window that closes reports to the platform, which raises 'all-windows-closed' when
 * none is left.
 */
import type {
  CancellableEvent,
  CaptureRequest,
  DesktopPlatform,
  EditCommand,
  EngineOptions,
  PlatformWindow,
  Unsubscribe,
  WindowEvents,
  WindowOptions,
} from '@nadri/desktop-platform/platform';

type MessageBoxOptions = Parameters<DesktopPlatform['dialogs']['message']>[0];
/**
 * With never for its parameters, the type accepts listeners of any signature; call casts the
 * arguments to fit.
 */
type Listener = (...args: never[]) => unknown;

class Listeners {
  /**
   * A set, so the same listener added twice is called once, and one removal takes it away.
   */
  private readonly all = new Set<Listener>();

  add(listener: Listener): Unsubscribe {
    this.all.add(listener);
    return () => this.all.delete(listener);
  }

  call(...args: unknown[]): unknown[] {
    // The copy fixes who is called: a listener that subscribes or unsubscribes others meanwhile
    // affects the next event. An exception ends the round and reaches whoever raised the event.
    return [...this.all].map((listener) => listener(...(args as never[])));
  }
}

function cancellable(): CancellableEvent {
  return {
    defaultPrevented: false,
    preventDefault() {
      // The flag is set on the event itself, so preventDefault has to be called as its method.
      (this as { defaultPrevented: boolean }).defaultPrevented = true;
    },
  };
}

/** A window without a picture: tests raise its events and read what its page was sent. */
export class MemoryWindow implements PlatformWindow {
  isDestroyed = false;
  isVisible: boolean;
  isFocused = false;
  isMinimized = false;
  isFullScreen = false;
  bounds = { x: 0, y: 0, width: 0, height: 0 };
  muted = false;
  page = '';
  /**
   * Each entry is a channel followed by its arguments, such as ['notifications:open-chat', '7'].
   */
  readonly sent: unknown[][] = [];
  readonly editCommands: EditCommand[] = [];
  private readonly listeners = new Map<string, Listeners>();

  constructor(
    readonly id: number,
    readonly options: WindowOptions,
    private readonly onGone: () => void,
  ) {
    // No 'show' event is raised here, since nobody can have subscribed yet.
    this.isVisible = options.show;
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe {
    const listeners = this.listeners.get(event) ?? new Listeners();
    this.listeners.set(event, listeners);
    return listeners.add(listener as Listener);
  }

  emit<E extends keyof WindowEvents>(event: E, ...args: Parameters<WindowEvents[E]>): void {
    // The listeners' return values are dropped, unlike in the platform's own emit.
    this.listeners.get(event)?.call(...args);
  }

  finishLoading(): void {
    this.emit('load-start');
    this.emit('load-finish');
  }

  /** The user clicks the close button; true when the window closed. */
  clickClose(): boolean {
    const event = cancellable();
    // Listeners run at once, so the flag is final when the next line reads it. A listener that
    // decides later can no longer keep the window open.
    this.emit('close', event);
    if (!event.defaultPrevented) this.close();
    return !event.defaultPrevented;
  }

  /**
   * Raises no events: a test calls finishLoading when the page is to have loaded.
   */
  async loadPage(file: string): Promise<void> {
    this.page = file;
  }
  async reload(): Promise<void> {
    // Unlike loadPage, this raises both loading events before it returns.
    this.finishLoading();
  }
  show(): void {
    this.isVisible = true;
    this.emit('show');
  }
  hide(): void {
    this.isVisible = false;
  }
  focus(): void {
    this.isFocused = true;
    this.emit('focus');
  }
  minimize(): void {
    this.isMinimized = true;
  }
  restore(): void {
    this.isMinimized = false;
  }
  raise(): void {}
  setBounds(): void {}
  setFullScreen(on: boolean): void {
    this.isFullScreen = on;
  }
  setTitle(): void {}
  /**
   * Closes without the 'close' event, so no listener can refuse. The window is marked as destroyed
   * before anybody hears of it, because the platform's callback counts the windows still open. A
   * second call does nothing, so 'closed' is raised once.
   */
  close(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.isVisible = false;
    this.emit('closed');
    this.onGone();
  }
  destroy(): void {
    this.close();
  }
  send(channel: string, ...args: unknown[]): void {
    // Messages to a closed window are dropped without an error.
    if (!this.isDestroyed) this.sent.push([channel, ...args]);
  }
  async editCommand(command: EditCommand): Promise<void> {
    this.editCommands.push(command);
  }
  openDeveloperTools(): void {}
  readonly audio = {
    isMuted: async () => this.muted,
    setMuted: async (muted: boolean) => {
      this.muted = muted;
    },
  };
}

/**
 * The head of sealed data, by which startDecryption tells its own data from other bytes.
 */
const SEAL = Buffer.from('sealed:');
/**
 * Applied twice, this gives the bytes back: 0x41 becomes 0xbe and then 0x41 again. One function
 * therefore serves both directions.
 */
const inverted = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0xff));

/** The computer in memory, for tests of the host. */
export class MemoryPlatform implements DesktopPlatform {
  isPrimaryInstance = true;
  hasTray = true;
  /** Whether the system gives the key away. */
  hasKeyring = true;
  /** Plays the system's response to a request for the key. */
  onKeyRequest: () => void | Promise<void> = () => {};
  hasEnded = false;
  clipboardText = '';
  httpCacheClears = 0;
  trayMenu: Parameters<DesktopPlatform['tray']['create']>[0] | null = null;
  /**
   * Closed windows stay in the list, so tests can still read them and no id is given twice.
   */
  readonly opened: MemoryWindow[] = [];
  readonly requestHeaders = new Map<string, () => Record<string, string>>();
  readonly openedUrls: string[] = [];
  /** The choices in the next message boxes; a box without one stays open. */
  readonly boxAnswers: ({ button: number; checkboxChecked: boolean } | Error)[] = [];
  readonly boxes: string[] = [];
  /**
   * Null until the host sets a handler; a test calls it to play a page's request for a capture.
   */
  captureHandler: ((request: CaptureRequest) => Promise<unknown>) | null = null;
  engine: EngineOptions | null = null;

  private readonly handlers = new Map<string, (sender: PlatformWindow, ...args: unknown[]) => unknown>();
  private readonly appEvents = new Map<string, Listeners>();

  constructor(
    userDataPath: string,
    argv: string[] = [],
    readonly os = 'linux',
  ) {
    // The app field already has its defaults when this body runs, so the arguments replace them
    // here.
    this.app.userDataPath = userDataPath;
    // Two entries come before the arguments, as in a process started by Node.
    this.app.argv = ['node', 'main.js', ...argv];
    this.app.os = os;
  }

  /**
   * Makes the subscribing function for one event. As a method it already exists when the
   * initialiser of app calls it.
   */
  private listen(event: string) {
    return (listener: Listener) => {
      const listeners = this.appEvents.get(event) ?? new Listeners();
      this.appEvents.set(event, listeners);
      return listeners.add(listener);
    };
  }

  /**
   * Returns the listeners' answers in order of subscription, or an empty list when there are none.
   * For 'second-instance' a test can read there whether the launch was accepted.
   */
  emit(event: string, ...args: unknown[]): unknown[] {
    return this.appEvents.get(event)?.call(...args) ?? [];
  }

  readonly app = {
    os: 'linux',
    isPackaged: false,
    name: 'Nadri',
    userDataPath: '',
    resourcesPath: '',
    executablePath: process.execPath,
    argv: [] as string[],
    isReady: false,
    loginItem: null,
    hasSwitch: () => false,
    // Read at the time of the request, so a test can set the field after building the platform.
    requestSingleInstance: async () => this.isPrimaryInstance,
    start: async (engine: EngineOptions) => {
      this.engine = engine;
      this.app.isReady = true;
    },
    quit: () => {
      if (this.hasEnded) return;
      const event = cancellable();
      this.emit('before-quit', event);
      // A refusal leaves the windows open and hasEnded false, so a later quit asks again.
      if (event.defaultPrevented) return;
      // Set before the windows close: a listener that responds to 'all-windows-closed' by quitting
      // then returns at once instead of starting a second round.
      this.hasEnded = true;
      for (const window of this.windows.all()) window.close();
      this.emit('will-quit');
    },
    registerUrlScheme: async () => true,
    onSecondInstance: this.listen('second-instance'),
    onBeforeQuit: this.listen('before-quit'),
    onWillQuit: this.listen('will-quit'),
    onAllWindowsClosed: this.listen('all-windows-closed'),
    onOpenUrl: this.listen('open-url'),
    onActivate: this.listen('activate'),
    onSuspend: this.listen('suspend'),
  };

  readonly windows = {
    pageOrigin: 'http://nadri.localhost',
    create: (options: WindowOptions) => {
      // Ids start at 1 and count closed windows too. The callback runs after the window is marked
      // as destroyed, so the last one to close finds the list empty.
      const window = new MemoryWindow(this.opened.length + 1, options, () => {
        if (this.windows.all().length === 0) this.emit('all-windows-closed');
      });
      this.opened.push(window);
      return window;
    },
    // Builds a new array each time, so quit can close windows while it goes through them.
    all: () => this.opened.filter((window) => !window.isDestroyed),
    displayBounds: async () => ({ x: 0, y: 0, width: 1920, height: 1080 }),
  };

  /**
   * Stands above messages because fields are initialised in order and that one reads it.
   */
  private readonly register = (
    channel: string,
    handler: (sender: PlatformWindow, ...args: unknown[]) => unknown,
  ) => {
    // The three kinds of channel share one map, so a name can be taken once among them all. The
    // returned function frees it again.
    if (this.handlers.has(channel)) throw new Error(`Channel "${channel}" is registered twice`);
    this.handlers.set(channel, handler);
    return () => this.handlers.delete(channel);
  };
  readonly messages = { handle: this.register, on: this.register, onSync: this.register };

  /** A page calls the host, on a channel of any kind. */
  call(sender: PlatformWindow, channel: string, ...args: unknown[]): unknown {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`No channel "${channel}"`);
    // The handler's result comes back as it is, so a promise is left for the test to await.
    return handler(sender, ...args);
  }

  readonly session = {
    setRequestHeaders: async (prefix: string, headers: () => Record<string, string>) => {
      this.requestHeaders.set(prefix, headers);
    },
    clearHttpCache: async () => {
      this.httpCacheClears++;
    },
  };
  readonly capture = {
    listSources: async () => [],
    setRequestHandler: (handler: (request: CaptureRequest) => Promise<unknown>) => {
      this.captureHandler = handler;
    },
  };
  readonly secretStore = {
    headLength: SEAL.length,
    isEncryptionAvailable: () => this.hasKeyring,
    // The result is the head followed by the inverted text, the layout that decryptString takes
    // apart.
    encryptString: (text: string) => Buffer.concat([SEAL, inverted(Buffer.from(text))]),
    // In the stepwise form the head comes last, from finish, although decryption asks for it
    // first.
    startEncryption: () => ({ headLength: SEAL.length, update: inverted, finish: () => SEAL }),
    decryptString: (data: Uint8Array) => {
      // Called for its checks alone: it throws without a keyring and when the head is foreign or
      // too short.
      this.secretStore.startDecryption(data.subarray(0, SEAL.length));
      return inverted(data.subarray(SEAL.length)).toString();
    },
    startDecryption: (head: Uint8Array) => {
      if (!this.hasKeyring) throw new Error('Encryption is unavailable');
      if (!SEAL.equals(head)) throw new Error('Not sealed here');
      return { update: inverted, finish: () => {} };
    },
    // A promise from onKeyRequest is awaited, so a test can delay the key or make the request
    // fail.
    ready: async () => this.onKeyRequest(),
  };
  readonly tray = {
    create: async (options: NonNullable<MemoryPlatform['trayMenu']>) => {
      // Rejects before trayMenu is set, so that field stays null on a system without a tray.
      if (!this.hasTray) throw new Error('No tray');
      this.trayMenu = options;
      return {
        destroy: () => {
          this.trayMenu = null;
        },
      };
    },
  };
  readonly notifications = {
    show: async () => true,
    closeAll: async () => {},
    isSupported: async () => true,
  };
  readonly dialogs = {
    save: async () => null,
    message: async ({ title, cancelId, signal }: MessageBoxOptions) => {
      this.boxes.push(title);
      // Answers are used up in order. An Error rejects and an answer resolves at once; with none
      // left, the box waits until the signal aborts and then counts as cancelled. Without a signal
      // it stays open for good.
      const answer = this.boxAnswers.shift();
      if (answer instanceof Error) throw answer;
      if (answer) return answer;
      return new Promise<{ button: number; checkboxChecked: boolean }>((resolve) => {
        signal?.addEventListener('abort', () => resolve({ button: cancelId, checkboxChecked: false }));
      });
    },
  };
  readonly clipboard = {
    writeText: async (text: string) => {
      this.clipboardText = text;
    },
  };
  readonly input = { startHook: async () => ({ stop: () => {} }) };
  readonly telemetry = {
    // Reports no processes and no GPU; tests that need figures pass a telemetry service of their
    // own.
    processes: async () => [],
    gpuInfo: async () => ({ devices: [], featureStatus: {}, engineVersion: '', enabledFeatures: [] }),
  };
  async openExternal(url: string): Promise<void> {
    // The address is noted and no browser starts.
    this.openedUrls.push(url);
  }
}

import {
  flag,
  id,
  listIn,
  optional,
  type Read,
  type Reader,
  readAnswer,
  record,
  string,
  USELESS,
} from '@nadri/api-client/reading';
import { io, type Socket } from 'socket.io-client';
import { type ClientObservation, clientObservation } from './client-observation';
import type { ConnectionTelemetry } from './connection-telemetry';
import type { TelemetryTraceSnapshot } from './connection-trace';
import { logConnectivity } from './connectivity-log';
import { isPageOnline } from './page-environment';
import {
  type CallSignal,
  FORWARDED_EVENTS,
  type RealtimeEventName,
  type RealtimeEvents,
  type RealtimeListener,
  type VoicePresenceSnapshot,
  voiceConnection,
  voiceSnapshot,
} from './realtime-events';

const ANSWER_TIMEOUT_MS = 5_000;

const CONNECTION_OPTIONS = {
  transports: ['websocket', 'polling'],
  // Some networks let no WebSocket through.
  tryAllTransports: true,
  reconnection: true,
  reconnectionAttempts: Number.POSITIVE_INFINITY,
  reconnectionDelay: 750,
  reconnectionDelayMax: 10_000,
  randomizationFactor: 0.5,
  timeout: 10_000,
  // Otherwise a poll that was given up keeps one of the page's few connections. The service says something every 25 seconds.
  requestTimeout: 60_000,
  // Each connection has its own reconnection; nothing of a closed one is taken over.
  forceNew: true,
};

/** Instead of `reconnectionDelayMax` while somebody is talking. */
const URGENT_RECONNECTION_DELAY_MS = 1_000;

interface Result {
  ok: boolean;
  error?: string;
}

export interface ChatResult extends Result {
  chatId: string;
}

const connectResult = record({
  ok: flag,
  error: optional(string),
  connection: optional(voiceConnection),
});
export type VoiceConnectResult = Read<typeof connectResult>;

type VoiceModerationType = 'mute' | 'move' | 'disconnect';

interface VoiceModerationResult extends Result {
  requestId: string;
  type: VoiceModerationType;
}

interface CallResumeAnswer {
  requestId: string;
  active: unknown;
  chatId: string | null;
}

/** One expected response that comes as an event of its own. */
interface Expectation<Answer> {
  event: string;
  counts?: (answer: Answer) => boolean;
  /** Runs with the response, before any later event. */
  settle?: (answer: Answer) => void;
  timeoutText: string;
}

export function socketAuthPayload(token: string): { token: string; clientMetadata: ClientObservation } {
  return { token, clientMetadata: clientObservation() };
}

/** The page's one realtime connection: it comes back by itself, joins its chats again and hands events on. */
export class RealtimeClient {
  private socket: Socket | null = null;
  private readonly listeners = new Map<RealtimeEventName, Set<(payload: never) => void>>();
  /** The call and the voice channel that need the connection; one may ring while the user is in the other. */
  private readonly urgentSessions = new Set<object>();
  /** Both sets belong to one connection: a closed one's late responses must not reach the next one's. */
  private joinedChatIds = new Set<string>();
  private pendingChatIds = new Set<string>();

  constructor(
    private readonly url: string,
    private readonly telemetry: Pick<ConnectionTelemetry, 'recordSignaling'>,
  ) {
    this.on('chat:removed', ({ chatId }) => {
      this.joinedChatIds.delete(chatId);
      this.pendingChatIds.delete(chatId);
    });
  }

  get connected(): boolean {
    return this.socket?.connected ?? false;
  }

  /** Opens the connection, or gives an existing one the token for its next handshake. */
  connect(accessToken: string): void {
    const auth = socketAuthPayload(accessToken);
    if (!this.socket) {
      logConnectivity('socket:connect-attempt', { source: 'initial' });
      this.socket = io(this.url, { ...CONNECTION_OPTIONS, auth });
      this.installHandlers(this.socket);
      return;
    }
    this.socket.auth = auth;
    if (this.socket.connected) return;
    logConnectivity('socket:reconnect-attempt', { source: 'manual' });
    // Ends a pause between automatic attempts, which connect() alone would wait for.
    this.socket.disconnect().connect();
  }

  /** For a dead connection that nobody has noticed: the system tries it ever more seldom, and a new one works at once. */
  reopen(): void {
    if (this.connected) this.socket?.disconnect().connect();
  }

  /** Messages can wait for a lost connection; a call or voice channel is given up after 20 seconds. */
  setUrgent(session: object, isUrgent: boolean): void {
    if (isUrgent) this.urgentSessions.add(session);
    else this.urgentSessions.delete(session);
    const longest =
      this.urgentSessions.size > 0 ? URGENT_RECONNECTION_DELAY_MS : CONNECTION_OPTIONS.reconnectionDelayMax;
    this.socket?.io.reconnectionDelayMax(longest);
  }

  /** Lets everybody say goodbye, before the session or the connection ends. */
  announceClosing(): void {
    if (this.socket) this.fire('closing', undefined);
  }

  disconnect(): void {
    this.announceClosing();
    const { socket } = this;
    this.socket = null;
    this.joinedChatIds = new Set();
    this.pendingChatIds = new Set();
    socket?.disconnect();
  }

  waitUntilConnected(signal: AbortSignal, timeoutMs: number): Promise<void> {
    if (this.connected) return Promise.resolve();
    return new Promise((resolve, reject) => {
      const settle = (finish: () => void) => {
        clearTimeout(timer);
        this.off('connect', connected);
        signal.removeEventListener('abort', aborted);
        finish();
      };
      const connected = () => settle(resolve);
      const aborted = () =>
        settle(() => reject(Object.assign(new Error('Reconnect cancelled'), { name: 'AbortError' })));
      const timer = setTimeout(
        () => settle(() => reject(new Error('signaling reconnect timeout'))),
        timeoutMs,
      );
      if (signal.aborted) {
        aborted();
        return;
      }
      this.on('connect', connected);
      signal.addEventListener('abort', aborted);
    });
  }

  on<Name extends RealtimeEventName>(event: Name, listener: RealtimeListener<Name>): void {
    const listeners = this.listeners.get(event) ?? new Set();
    this.listeners.set(event, listeners.add(listener));
  }

  off<Name extends RealtimeEventName>(event: Name, listener: RealtimeListener<Name>): void {
    this.listeners.get(event)?.delete(listener);
  }

  once<Name extends RealtimeEventName>(event: Name, listener: RealtimeListener<Name>): void {
    const wrapper: RealtimeListener<Name> = (payload) => {
      this.off(event, wrapper);
      listener(payload);
    };
    this.on(event, wrapper);
  }

  // Messages without a response

  reportInstallationActivity(activity: object): void {
    this.socket?.emit('installation:activity', activity);
  }

  ping(): void {
    this.socket?.emit('ping');
  }

  typingStart(chatId: string): void {
    this.socket?.emit('typing:start', { chatId });
  }

  typingStop(chatId: string): void {
    this.socket?.emit('typing:stop', { chatId });
  }

  /** Without a connection nothing is kept, which would ring whenever there is one. */
  startCall(requestId: string, chatId: string, targetUserId: string, trace?: TelemetryTraceSnapshot): void {
    if (this.connected) this.socket?.emit('call:start', { requestId, chatId, targetUserId, trace });
  }

  acceptCall(callId: string, trace?: TelemetryTraceSnapshot): void {
    this.socket?.emit('call:accept', { callId, trace });
  }

  rejectCall(callId: string, trace?: TelemetryTraceSnapshot): void {
    this.socket?.emit('call:reject', { callId, trace });
  }

  confirmCallMedia(callId: string, trace?: TelemetryTraceSnapshot): void {
    this.socket?.emit('call:media-connected', { callId, trace });
  }

  endCall(callId: string, reason?: string, trace?: TelemetryTraceSnapshot): void {
    this.socket?.emit('call:end', { callId, reason: reason || undefined, trace });
  }

  signalCall(callId: string, signal: CallSignal, trace?: TelemetryTraceSnapshot): void {
    this.socket?.emit('call:signal', { callId, ...signal, trace });
  }

  updateVoiceState(muted: boolean, deafened: boolean): void {
    this.socket?.emit('voice:state:update', { muted, deafened });
  }

  reportVoiceMoveResult(requestId: string, ok: boolean, error?: string): void {
    this.socket?.emit('voice:moderation:move:result', { requestId, ok, error });
  }

  // Requests with an acknowledgement

  presenceList(): Promise<{ onlineUserIds: string[] }> {
    return this.acknowledged('presence:list', record({ onlineUserIds: listIn(id) }));
  }

  voiceSnapshot(): Promise<VoicePresenceSnapshot> {
    return this.acknowledged('voice:snapshot', voiceSnapshot);
  }

  // Requests whose response is an event

  async joinChat(chatId: string): Promise<ChatResult> {
    const socket = this.existingSocket();
    const { joinedChatIds, pendingChatIds } = this;
    if (joinedChatIds.has(chatId)) return { ok: true, chatId };
    pendingChatIds.add(chatId);
    try {
      return await this.confirmed<ChatResult>(
        socket,
        'chat:join',
        // Without a connection the join goes out with the others as soon as there is one.
        () => socket.connected && socket.emit('chat:join', { chatId }),
        {
          counts: (result) => result.chatId === chatId,
          settle: (result) => {
            pendingChatIds.delete(chatId);
            if (result.ok) joinedChatIds.add(chatId);
          },
        },
      );
    } finally {
      pendingChatIds.delete(chatId);
    }
  }

  async leaveChat(chatId: string): Promise<ChatResult> {
    const socket = this.existingSocket();
    const { joinedChatIds, pendingChatIds } = this;
    // At once: a connection that breaks before the response must not join the chat again.
    const wasJoined = joinedChatIds.delete(chatId);
    pendingChatIds.delete(chatId);
    // The service forgets what a connection had joined when it ends.
    if (!socket.connected) return { ok: true, chatId };
    return this.confirmed<ChatResult>(socket, 'chat:leave', () => socket.emit('chat:leave', { chatId }), {
      counts: (result) => result.chatId === chatId,
      settle: (result) => {
        if (result.ok) joinedChatIds.delete(chatId);
        else if (wasJoined) joinedChatIds.add(chatId);
      },
    });
  }

  async connectVoice(
    channelId: string,
    trace?: TelemetryTraceSnapshot,
    voiceSessionId?: string,
    replaceVoiceSessionIds?: string[],
  ): Promise<VoiceConnectResult> {
    const socket = this.existingSocket();
    const payload = {
      channelId,
      trace,
      voiceSessionId,
      replaceVoiceSessionIds: replaceVoiceSessionIds?.length ? replaceVoiceSessionIds : undefined,
    };
    // A refusal does not name its channel.
    const counts = (result: VoiceConnectResult) => !result.ok || result.connection?.channelId === channelId;
    const send = () => socket.emit('voice:connect', payload);
    try {
      return await readAnswer(connectResult, this.confirmed(socket, 'voice:connect', send, { counts }));
    } catch (error) {
      if ((error as Error).message === 'voice:connect timeout') this.reopen();
      throw error;
    }
  }

  async disconnectVoice(trace?: TelemetryTraceSnapshot, voiceSessionId?: string): Promise<Result> {
    const socket = this.existingSocket();
    const payload = trace || voiceSessionId ? [{ trace, voiceSessionId }] : [];
    return this.confirmed(socket, 'voice:disconnect', () => socket.emit('voice:disconnect', ...payload));
  }

  setVoiceServerMute(targetUserId: string, muted: boolean): Promise<Result> {
    return this.voiceModeration('voice:moderation:mute', { targetUserId, muted }, 'mute');
  }

  moveVoiceParticipant(targetUserId: string, channelId: string): Promise<Result> {
    return this.voiceModeration('voice:moderation:move', { targetUserId, channelId }, 'move');
  }

  disconnectVoiceParticipant(targetUserId: string): Promise<Result> {
    return this.voiceModeration('voice:moderation:disconnect', { targetUserId }, 'disconnect');
  }

  async voiceModeration(event: string, payload: object, type: VoiceModerationType): Promise<Result> {
    const socket = this.existingSocket();
    // Kept until there is a connection, it would hit somebody long after the moderator has read that it failed.
    if (!socket.connected) throw new Error('not connected');
    const requestId = crypto.randomUUID();
    const result = await this.answer<VoiceModerationResult>(
      socket,
      () => socket.emit(event, { ...payload, requestId }),
      {
        event: 'voice:moderation:result',
        counts: (answer) => answer.requestId === requestId && answer.type === type,
        timeoutText: `voice moderation ${type} timeout`,
      },
    );
    return confirm(result, `voice moderation ${type}`);
  }

  async resumeCall(callId: string): Promise<{ active: boolean; chatId: string | null }> {
    const { socket } = this;
    if (!socket?.connected) throw new Error('not connected');
    const requestId = crypto.randomUUID();
    const { active, chatId } = await this.answer<CallResumeAnswer>(
      socket,
      () => socket.emit('call:resume', { callId, requestId }),
      {
        event: 'call:resume:result',
        counts: (answer) => answer.requestId === requestId,
        timeoutText: 'call resume timeout',
      },
    );
    return { active: active === true, chatId };
  }

  private existingSocket(): Socket {
    if (!this.socket) throw new Error('not connected');
    return this.socket;
  }

  private async acknowledged<Answer>(event: string, read: Reader<Answer>): Promise<Answer> {
    return readAnswer(read, this.existingSocket().timeout(ANSWER_TIMEOUT_MS).emitWithAck(event, null));
  }

  /** A request whose result event bears its name, and whose refusal is a failure. */
  private async confirmed<Answer extends Result>(
    socket: Socket,
    name: string,
    send: () => void,
    options: Pick<Expectation<Answer>, 'counts' | 'settle'> = {},
  ): Promise<Answer> {
    const expected = { ...options, event: `${name}:result`, timeoutText: `${name} timeout` };
    return confirm(await this.answer(socket, send, expected), name);
  }

  private answer<Answer>(
    socket: Socket,
    send: () => void,
    { event, counts, settle, timeoutText }: Expectation<Answer>,
  ): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const receive = (answer: Answer) => {
        if (counts && !counts(answer)) return;
        stop();
        settle?.(answer);
        resolve(answer);
      };
      const stop = () => {
        clearTimeout(timer);
        socket.off(event, receive);
      };
      const timer = setTimeout(() => {
        stop();
        reject(new Error(timeoutText));
      }, ANSWER_TIMEOUT_MS);
      socket.on(event, receive);
      send();
    });
  }

  private installHandlers(socket: Socket): void {
    socket.on('connect', () => {
      this.telemetry.recordSignaling('signaling_connected');
      this.fire('connect', undefined);
      for (const chatId of new Set([...this.joinedChatIds, ...this.pendingChatIds])) {
        socket.emit('chat:join', { chatId });
      }
    });
    socket.on('realtime:ready', (payload: unknown) => {
      logConnectivity('socket:realtime-ready');
      this.fire('realtime:ready', payload);
    });
    socket.on('auth:error', (payload: unknown) => this.fire('auth:error', payload));
    socket.on('connect_error', ({ message }) => {
      // A network may keep WebSockets waiting instead of refusing them: the next attempt begins with the other way.
      if (message === 'timeout') socket.io.opts.transports = socket.io.opts.transports?.toReversed();
      this.fire('connect_error', { message });
      if (!socket.active) this.fire('realtime:refused', undefined);
    });
    socket.on('disconnect', (reason) => {
      logConnectivity('socket:disconnect', { reason });
      this.telemetry.recordSignaling('signaling_disconnected', {
        reason_code: isPageOnline() ? 'signaling_disconnected' : 'network_offline',
      });
      this.fire('disconnect', { reason });
    });
    // A WebSocket that was given up would go on connecting, and page engines begin no other with the service meanwhile.
    const endHandshake = () => {
      const { engine } = socket.io;
      if (!engine.id) engine.transport.close();
    };
    socket.io.on('error', endHandshake);
    socket.io.on('close', endHandshake);
    // Attempts are known to the connection's manager, not to the socket.
    socket.io.on('reconnect_attempt', (attempt) => {
      logConnectivity('socket:reconnect-attempt', { source: 'automatic', attempt });
      this.telemetry.recordSignaling('reconnect_attempt_started', { attempt: true });
    });
    for (const [event, read] of Object.entries<Reader<unknown>>(FORWARDED_EVENTS)) {
      socket.on(event, (received: unknown) => {
        const payload = read(received);
        if (payload === USELESS) console.warn(`[connectivity] ${event} has another form`);
        else this.fire(event as RealtimeEventName, payload as never);
      });
    }
  }

  private fire<Name extends RealtimeEventName>(event: Name, payload: RealtimeEvents[Name]): void {
    for (const listener of [...(this.listeners.get(event) ?? [])]) {
      try {
        (listener as RealtimeListener<Name>)(payload);
      } catch (error) {
        // One listener's fault must not keep the others, or the chats to join again, from their turn.
        console.error(`[connectivity] listener of ${event} failed`, error);
      }
    }
  }
}

function confirm<Answer extends Result>(result: Answer, name: string): Answer {
  if (!result.ok) throw new Error(result.error || `${name} failed`);
  return result;
}

import { conflict } from '../core/http-error';
import type { Realtime } from '../core/realtime';

/** The login and the voice session that hold a seat. */
export interface VoiceSession {
  sessionId: string;
  voiceSessionId: string;
}

export interface VoiceSeat {
  readonly userId: string;
  readonly channelId: string;
  /** Null for demonstration users, who have no client. */
  readonly session: VoiceSession | null;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly serverMuted: boolean;
  readonly reconnecting: boolean;
  readonly screenShareActive: boolean;
}

const USUAL_STATE = {
  session: null,
  muted: false,
  deafened: false,
  serverMuted: false,
  reconnecting: false,
  screenShareActive: false,
};

/** Who is in which voice channel. Each user has one seat at most, and a restart clears all of them. */
export class VoiceSeats {
  /** In the order of joining. */
  readonly #seats = new Map<string, VoiceSeat>();
  readonly #changed: ((channelId: string) => void)[] = [];
  readonly #left: ((seat: VoiceSeat) => void)[] = [];
  /** Each login's last voice session that was ended here, and why. */
  readonly #dismissals = new Map<string, { reason: string; voiceSessionId: string }>();

  constructor(private readonly realtime: Pick<Realtime, 'toSession'>) {}

  onChanged(listener: (channelId: string) => void): void {
    this.#changed.push(listener);
  }

  onLeft(listener: (seat: VoiceSeat) => void): void {
    this.#left.push(listener);
  }

  all(): VoiceSeat[] {
    return [...this.#seats.values()];
  }

  of(userId: string): VoiceSeat | undefined {
    return this.#seats.get(userId);
  }

  in(channelId: string): VoiceSeat[] {
    return this.all().filter((seat) => seat.channelId === channelId);
  }

  seat(
    userId: string,
    channelId: string,
    state: Partial<Omit<VoiceSeat, 'userId' | 'channelId'>> = {},
  ): void {
    const former = this.#seats.get(userId);
    if (former?.channelId !== channelId) this.leave(userId);
    this.#seats.set(userId, { ...USUAL_STATE, ...state, userId, channelId });
    this.#announce(channelId);
  }

  update(userId: string, changes: Partial<Omit<VoiceSeat, 'userId' | 'channelId'>>): void {
    const seat = this.#seats.get(userId);
    if (seat) this.seat(userId, seat.channelId, { ...seat, ...changes });
  }

  leave(userId: string): void {
    const seat = this.#seats.get(userId);
    if (!seat) return;
    this.#seats.delete(userId);
    for (const listener of this.#left) listener(seat);
    this.#announce(seat.channelId);
  }

  /** Takes the seat away; the user's client is told why. */
  dismiss(userId: string, reason: string): void {
    const session = this.#seats.get(userId)?.session;
    this.leave(userId);
    if (!session) return;
    const { sessionId, voiceSessionId } = session;
    const dismissal = { reason, voiceSessionId };
    this.#dismissals.set(sessionId, dismissal);
    this.realtime.toSession(sessionId, 'voice:disconnected', dismissal);
  }

  /** Refuses a session that has been ended. Its client was offline at that time, so it is told why again. */
  refuseDismissed({ sessionId, voiceSessionId }: VoiceSession): void {
    const dismissal = this.#dismissals.get(sessionId);
    // Clients that send no voice session id use the same one for every stay.
    if (dismissal?.voiceSessionId !== voiceSessionId || voiceSessionId === sessionId) return;
    this.realtime.toSession(sessionId, 'voice:disconnected', dismissal);
    throw conflict('The voice session has ended');
  }

  #announce(channelId: string): void {
    for (const listener of this.#changed) listener(channelId);
  }
}

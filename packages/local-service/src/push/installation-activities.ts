import type { Connection, Realtime } from '../core/realtime';
import { type Clock, SECOND } from '../core/time';
import type { PushRegistration } from './push-registrations';

/** Pages report every 30 seconds. */
const REPORT_LIFETIME = 90 * SECOND;

interface Activity {
  installationId: unknown;
  sessionId: string;
  activeChatId: unknown;
  at: number;
}

/** Knows in which browsers the application has the focus, and which chat it shows there. */
export class InstallationActivities {
  /** By connection: a browser may have several tabs. */
  readonly #inForeground = new Map<string, Activity>();

  constructor(
    realtime: Realtime,
    private readonly clock: Clock,
  ) {
    realtime.on(
      'installation:activity',
      ({ id, sessionId }, { installationId, foreground, activeChatId }) => {
        if (foreground === true) {
          this.#inForeground.set(id, { installationId, sessionId, activeChatId, at: clock() });
        } else this.#inForeground.delete(id);
      },
    );
    realtime.onDisconnected(({ id }: Connection) => this.#inForeground.delete(id));
  }

  /** With a chat id: whether that chat is shown there. */
  isInForeground({ installationId, sessionId }: PushRegistration, chatId?: string): boolean {
    return [...this.#inForeground.values()].some(
      (activity) =>
        activity.installationId === installationId &&
        activity.sessionId === sessionId &&
        activity.at + REPORT_LIFETIME > this.clock() &&
        (chatId === undefined || activity.activeChatId === chatId),
    );
  }
}

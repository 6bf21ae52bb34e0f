import { SystemSoundPlayer } from '../audio/live/system-sounds';
import type { AccountPart } from '../core/account-part';
import type { PlatformAdapter } from '../platform/platform';
import { CallAnnouncer } from './call-announcer';
import { DirectCallController, type DirectCallServices } from './direct-call-controller';
import { LiveSessions, type LiveSessionsServices } from './live-sessions';

interface AccountCallsServices
  extends DirectCallServices,
    Omit<LiveSessionsServices, 'realtime' | 'platform'> {
  readonly realtime: DirectCallServices['realtime'] & LiveSessionsServices['realtime'];
  readonly platform: DirectCallServices['platform'] &
    LiveSessionsServices['platform'] &
    Pick<PlatformAdapter, 'getSystemSoundData' | 'showNotification'>;
}

/** The account's calls, and how the user hears of them. */
export class AccountCalls implements AccountPart {
  readonly direct: DirectCallController;
  readonly sessions: LiveSessions;
  private readonly announcer: CallAnnouncer;

  constructor(services: AccountCallsServices) {
    const { platform } = services;
    this.direct = new DirectCallController(services);
    this.sessions = new LiveSessions(this.direct, services);
    this.announcer = new CallAnnouncer(
      this.direct.state,
      new SystemSoundPlayer((name) => platform.getSystemSoundData(name)),
      (notification) => platform.showNotification(notification),
    );
  }

  start(): () => void {
    const stops = [this.announcer.start(), this.direct.start(), this.sessions.start()];
    return () => {
      for (const stop of stops.reverse()) stop();
    };
  }
}

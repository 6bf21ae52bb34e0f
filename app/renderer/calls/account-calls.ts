import { SystemSoundPlayer } from '../audio/live/system-sounds';
import type { AccountPart } from '../core/account-part';
import type { PlatformAdapter } from '../platform/platform-adapter';
import { CallAnnouncer } from './call-announcer';
import { DirectCallController, type DirectCallServices } from './direct-call-controller';

interface AccountCallsServices extends DirectCallServices {
  readonly platform: DirectCallServices['platform'] &
    Pick<PlatformAdapter, 'getSystemSoundData' | 'showNotification'>;
}

/** The account's calls, and how the user hears of them. */
export class AccountCalls implements AccountPart {
  readonly direct: DirectCallController;
  private readonly announcer: CallAnnouncer;

  constructor(services: AccountCallsServices) {
    const { platform } = services;
    this.direct = new DirectCallController(services);
    this.announcer = new CallAnnouncer(
      this.direct.state,
      new SystemSoundPlayer((name) => platform.getSystemSoundData(name)),
      (notification) => platform.showNotification(notification),
    );
  }

  start(): () => void {
    const stopAnnouncing = this.announcer.start();
    const stop = this.direct.start();
    return () => {
      stop();
      stopAnnouncing();
    };
  }
}

/*
 * Joins the call controller and its announcer into one part of the account that is started and
 * stopped as a whole. The announcer gets the controller's state store and turns its changes into
 * sounds and notifications.
 */
import { SystemSoundPlayer } from '../audio/live/system-sounds';
import type { AccountPart } from '../core/account-part';
import type { PlatformAdapter } from '../platform/platform';
import { CallAnnouncer } from './call-announcer';
import { DirectCallController, type DirectCallServices } from './direct-call-controller';

interface AccountCallsServices extends DirectCallServices {
  readonly platform: DirectCallServices['platform'] &
    Pick<PlatformAdapter, 'getSystemSoundData' | 'showNotification'>;
}

/** The account's calls, with ringing and notifications. */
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
    // The announcer subscribes first, so that the first changes the controller makes already reach
    // it.
    const stops = [this.announcer.start(), this.direct.start()];
    return () => {
      // In reverse order, changes the controller makes while stopping are still heard; then the
      // announcer unsubscribes and silences its sound.
      for (const stop of stops.reverse()) stop();
    };
  }
}

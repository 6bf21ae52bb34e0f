import { Emitter } from '../emitter';
import type { Unsubscribe } from '../platform';
import type { SharedBus } from './message-bus';

const loginManager = {
  sender: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
  member: 'PrepareForSleep',
};

/** Silent on machines without a login manager. */
export class SuspendNotice {
  #events = new Emitter<{ suspend: () => void }>();
  #started = false;

  constructor(private readonly systemBus: SharedBus) {}

  on(listener: () => void): Unsubscribe {
    if (!this.#started) {
      this.#started = true;
      this.#listen().catch(() => undefined);
    }
    return this.#events.on('suspend', listener);
  }

  async #listen(): Promise<void> {
    const connection = await this.systemBus.get();
    await connection.listen(loginManager, ([isStarting]) => {
      if (isStarting === true) this.#events.emit('suspend');
    });
  }
}

/*
 * Runs a `DeviceTrust` against a test installation, with the page, realtime connection and
 * platform reduced to small objects. Two private fields tie it together: `look` is the listener
 * that starts a pass, and `running` is the promise of the latest one. `pass` waits for quiet,
 * calls the listener and waits again, so a test can read `state` once things have settled.
 */
import { vi } from 'vitest';
import { storeClient } from '../../renderer/e2ee/store-client';
import { DeviceTrust, type DeviceTrustServices } from '../../renderer/security/device-trust';
import type { DeviceTrustState } from '../../renderer/security/trust-state';
import type { Installation } from './installation';
import { qrLoginOf } from './trusted-devices';

// Done on import, before a `Gate` can be built, so that code which listens on `window` finds an
// event target there.
vi.stubGlobal('window', new EventTarget());

/** Somebody before the dialogs about devices, during one run of the application. */
export class Gate {
  readonly trust: DeviceTrust;
  readonly stop: () => void;
  private look = () => {};
  private running: Promise<unknown> = Promise.resolve();

  constructor(
    readonly device: Installation,
    quiet: DeviceTrustServices['quiet'] = async () => {},
  ) {
    this.trust = new DeviceTrust({
      createTransport: () => {
        const transport = qrLoginOf(device);
        // Kept before `Object.assign` replaces the method, or the wrapper would call itself. It is
        // called without its object, so it must not depend on `this`.
        const { withAccountSnapshot } = transport;
        return Object.assign(transport, {
          withAccountSnapshot: (pass: () => Promise<void>) => {
            this.running = withAccountSnapshot(pass);
            return this.running;
          },
        });
      },
      store: storeClient((op, input) => device.runtime.invokeCrypto(device.userId, op, { ...input })),
      realtime: {
        on: (event: string, listener: () => void) => {
          // Other events are ignored. Until this one is subscribed to, `look` does nothing.
          if (event === 'realtime:ready') this.look = listener;
        },
        off: () => {},
      },
      platform: {
        copyText: async () => {},
        showNotification: async () => {},
        onCloseRequested: () => () => {},
      },
      signals: { isOnline: () => true, isHidden: () => false },
      quiet,
      historyChanged: () => {},
      reloadPage: () => {},
    } as unknown as DeviceTrustServices);
    this.stop = this.trust.start();
  }

  get state(): DeviceTrustState {
    return this.trust.state.getState();
  }

  /** Resolves when the application has looked through everything once more. */
  async pass(): Promise<void> {
    // Lets earlier work end first, so that what follows comes from this call.
    await this.rest();
    this.look();
    await this.rest();
  }

  /** One pass may lead to the next. */
  private async rest(): Promise<void> {
    let last: Promise<unknown> | undefined;
    // Ends when a whole turn has brought no new pass. If pass A starts pass B, `last` is A while
    // `running` is B, so the loop goes round again and stops after B.
    while (last !== this.running) {
      last = this.running;
      // A failed pass counts as finished; the empty timeout then gives a following pass the chance
      // to start.
      await last.catch(() => {});
      await new Promise((resolve) => setTimeout(resolve));
    }
  }
}

import { rmSync } from 'node:fs';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { BrowserDevice } from '../browser/browser-device';
import { approveDevice, createGroup } from '../protected-chats/device';
import { retryUntilReady } from '../protected-chats/retry-until-ready';
import type { PageDevice } from './page-device';
import { RunningDevice } from './running-device';

interface WorldOptions {
  /** Each request to the core runs in a process of its own, as users have it, and takes longer. */
  withCoreProgram?: boolean;
  /** The folder of `buildTestPages`, for browsers; deleted at the end. */
  pages?: string;
}

type Install<Installed> = () => Promise<Installed>;

/** The service and the applications that use it. Starting one takes seconds: start them side by side. */
export class RunningWorld {
  readonly #devices: PageDevice[] = [];

  private constructor(
    readonly service: LocalService,
    private readonly environment: Record<string, string>,
    private readonly pages: string | undefined,
  ) {}

  static async start({ withCoreProgram = false, pages }: WorldOptions = {}): Promise<RunningWorld> {
    const environment: Record<string, string> = withCoreProgram ? { NADRI_TEST_CORE_MODULE: '' } : {};
    return new RunningWorld(await startTestService({ webFolder: pages }), environment, pages);
  }

  /** An application where nobody is signed in. */
  install = async (): Promise<RunningDevice> => {
    const device = await RunningDevice.start(this.service.origin, this.environment);
    this.#devices.push(device);
    return device;
  };

  /** A browser with the application, where nobody is signed in. */
  openBrowser = async (): Promise<BrowserDevice> => {
    const device = await BrowserDevice.start(this.service.origin);
    this.#devices.push(device);
    return device;
  };

  /** An application where the account has signed in, without trust yet. */
  async signIn<Installed extends PageDevice = RunningDevice>(
    email: string,
    install = this.install as unknown as Install<Installed>,
  ): Promise<Installed> {
    const device = await install();
    await device.signIn(email);
    return device;
  }

  /** A new account on its first device, ready for protected chats. */
  async register<Installed extends PageDevice = RunningDevice>(
    name: string,
    install?: Install<Installed>,
  ): Promise<Installed> {
    const { email } = await TestClient.register(this.service.origin, name);
    const device = await this.signIn(email, install);
    await retryUntilReady(() => device.transport.registerFirstDevice());
    await retryUntilReady(() => device.transport.ensureKeyPackage());
    return device;
  }

  /** Another trusted device of the account; it gets no history. */
  async addDevice<Installed extends PageDevice = RunningDevice>(
    trusted: PageDevice,
    install?: Install<Installed>,
  ): Promise<Installed> {
    const sibling = await this.signIn((await trusted.client.get('/auth/me')).body.email, install);
    await approveDevice(trusted, sibling);
    return sibling;
  }

  createGroup = createGroup;

  async close(): Promise<void> {
    await Promise.all(this.#devices.map((device) => device.close()));
    await this.service.close();
    if (this.pages) rmSync(this.pages, { recursive: true });
  }
}

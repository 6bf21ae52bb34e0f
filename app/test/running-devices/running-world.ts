import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { approveDevice, createGroup } from '../protected-chats/device';
import { patiently } from '../protected-chats/patience';
import { RunningDevice } from './running-device';

/** The service and the applications that use it. Starting one takes seconds: start them side by side. */
export class RunningWorld {
  readonly #devices: RunningDevice[] = [];

  private constructor(
    readonly service: LocalService,
    private readonly environment: Record<string, string>,
  ) {}

  /** With the core's program each request runs in a process of its own, as users have it, and takes longer. */
  static async start({ withCoreProgram = false } = {}): Promise<RunningWorld> {
    const environment: Record<string, string> = withCoreProgram ? { NADRI_TEST_CORE_MODULE: '' } : {};
    return new RunningWorld(await startTestService(), environment);
  }

  /** An application where nobody is signed in. */
  async install(): Promise<RunningDevice> {
    const device = await RunningDevice.start(this.service.origin, this.environment);
    this.#devices.push(device);
    return device;
  }

  /** An application where the account has signed in, without trust yet. */
  async signIn(email: string): Promise<RunningDevice> {
    const device = await this.install();
    await device.signIn(email);
    return device;
  }

  /** A new account on its first device, ready for protected chats. */
  async register(name: string): Promise<RunningDevice> {
    const { email } = await TestClient.register(this.service.origin, name);
    const device = await this.signIn(email);
    await patiently(() => device.transport.registerFirstDevice());
    await patiently(() => device.transport.ensureKeyPackage());
    return device;
  }

  /** Another trusted device of the account; it gets no history. */
  async addDevice(trusted: RunningDevice): Promise<RunningDevice> {
    const sibling = await this.signIn((await trusted.client.get('/auth/me')).body.email);
    await approveDevice(trusted, sibling);
    return sibling;
  }

  createGroup = createGroup;

  async close(): Promise<void> {
    await Promise.all(this.#devices.map((device) => device.close()));
    await this.service.close();
  }
}

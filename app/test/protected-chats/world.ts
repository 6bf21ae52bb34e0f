import { randomUUID } from 'node:crypto';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import type { LocalService, LocalServiceOptions } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { buildCore } from '../../../packages/e2ee-crypto/build.mjs';
import { coreHere } from '../../src/e2ee/core-here';
import { type Core, CoreProcesses } from '../../src/e2ee/core-processes';
import { DesktopCryptoStore } from '../../src/e2ee/desktop-crypto-store';
import { TestCipher } from '../../src/e2ee/testing/test-cipher';
import { createGroup } from './device';
import { Installation } from './installation';

interface WorldOptions extends Pick<Partial<LocalServiceOptions>, 'port' | 'webFolder'> {
  withCoreProgram?: boolean;
  /** Where weeks pass, nobody signs in again for each of them. */
  accessTokenSeconds?: number;
}

/** The service and everybody who uses it. */
export class World {
  /** With the folder of each one's protected store. */
  readonly #installations = new Map<Installation, string>();

  private constructor(
    private readonly root: string,
    private readonly openCore: () => Core,
    public service: LocalService,
  ) {}

  /** With the core's program each request runs in a process of its own, as in the application. */
  static async start({ withCoreProgram = false, ...options }: WorldOptions = {}): Promise<World> {
    const root = mkdtempSync(join(tmpdir(), 'nadri-world-'));
    if (withCoreProgram) await buildCore(root);
    const service = await startTestService({ ...options, dataFolder: join(root, 'service') });
    const openCore = () =>
      withCoreProgram ? new CoreProcesses(join(root, 'debug/nadri-mls-native')) : coreHere(invokeCore);
    return new World(root, openCore, service);
  }

  /** A new account on its first device, ready for protected chats. */
  async register(name: string): Promise<Installation> {
    const first = this.install(await TestClient.register(this.service.origin, name));
    await first.transport.registerFirstDevice();
    await first.transport.ensureKeyPackage();
    return first;
  }

  registerAll<Names extends readonly string[]>(...names: Names) {
    const devices = Promise.all(names.map((name) => this.register(name)));
    return devices as Promise<{ [Place in keyof Names]: Installation }>;
  }

  /** A further installation, not yet trusted, where the account has signed in. */
  install(client: TestClient): Installation {
    const folder = join(this.root, randomUUID());
    const openStore = () => new DesktopCryptoStore(folder, this.openCore(), new TestCipher());
    const installation = new Installation(openStore, client);
    this.#installations.set(installation, folder);
    return installation;
  }

  async addDevice(trusted: Installation): Promise<Installation> {
    const client = new TestClient(this.service.origin, trusted.client.email);
    const sibling = this.install(await client.login());
    await trusted.approve(sibling);
    return sibling;
  }

  /** As when these computers get back the disks that they had before the work. */
  async setBack(devices: readonly Installation[], work: () => Promise<unknown>): Promise<void> {
    const folders = devices.map((device) => this.#installations.get(device)!);
    for (const folder of folders) cpSync(folder, `${folder}-backup`, { recursive: true });
    await work();
    for (const [index, device] of devices.entries()) {
      const folder = folders[index]!;
      device.close();
      rmSync(folder, { recursive: true });
      cpSync(`${folder}-backup`, folder, { recursive: true });
      device.restart();
    }
  }

  createGroup = createGroup;

  async close(): Promise<void> {
    for (const installation of this.#installations.keys()) {
      installation.client.disconnect();
      installation.close();
    }
    await this.service.close();
    rmSync(this.root, { recursive: true, force: true });
  }
}

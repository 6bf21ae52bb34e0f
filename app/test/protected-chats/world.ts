import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildCore } from '../../../packages/e2ee-crypto/build.mjs';
import type { LocalService } from '../../../packages/local-service/src/index';
import { startTestService, TestClient } from '../../../packages/local-service/test/client';
import { createGroup } from './device';
import { Installation, installationFolder } from './installation';

/** The service and everybody who uses it. */
export class World {
  readonly #installations: Installation[] = [];

  private constructor(
    private readonly root: string,
    private readonly program: string,
    public service: LocalService,
  ) {}

  static async start(): Promise<World> {
    const root = mkdtempSync(join(tmpdir(), 'nadri-world-'));
    await buildCore(root);
    const service = await startTestService({ dataFolder: join(root, 'service') });
    return new World(root, join(root, 'debug/nadri-mls-native'), service);
  }

  /** A new account on its first device, ready for protected chats. */
  async register(name: string): Promise<Installation> {
    const first = this.install(await TestClient.register(this.service.origin, name));
    await first.transport.registerFirstDevice();
    await first.transport.ensureKeyPackage();
    return first;
  }

  /** A further installation, not yet trusted, where the account has signed in. */
  install(client: TestClient): Installation {
    const installation = new Installation(installationFolder(this.root), this.program, client);
    this.#installations.push(installation);
    return installation;
  }

  async addDevice(trusted: Installation): Promise<Installation> {
    const client = new TestClient(this.service.origin, trusted.client.email);
    const sibling = this.install(await client.login());
    await trusted.approve(sibling);
    return sibling;
  }

  createGroup = createGroup;

  async close(): Promise<void> {
    for (const installation of this.#installations) {
      installation.client.disconnect();
      installation.close();
    }
    await this.service.close();
    rmSync(this.root, { recursive: true, force: true });
  }
}

/*
 * Serves an update manifest, its signature and a package from memory. `offer` fills the three
 * paths, and each request looks its path up anew, so a test can replace, damage or delete an entry
 * between two steps of a client. Call `start` before reading `settings`, as the port is known only
 * then.
 */
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { UpdateFeedSettings } from './update-feed';

/** A signed feed on the loopback address, whose responses a test can spoil. */
export class TestFeed {
  readonly key = generateKeyPairSync('ed25519');
  readonly files = new Map<string, Buffer | RequestListener>();
  private server: Server | null = null;

  async start(): Promise<void> {
    this.server = createServer((request, response) => {
      const file = this.files.get(request.url ?? '');
      // A function takes over the whole response, so it can also stall or break off.
      if (typeof file === 'function') return file(request, response);
      response.statusCode = file ? 200 : 404;
      response.end(file);
    });
    // Port 0 lets the system choose a free one, so several feeds can run side by side.
    await new Promise<void>((resolve) => this.server!.listen(0, '127.0.0.1', resolve));
  }

  stop(): void {
    // `close` alone would wait for responses that a test has left hanging.
    this.server?.closeAllConnections();
    this.server?.close();
  }

  get settings(): UpdateFeedSettings {
    const { port } = this.server!.address() as AddressInfo;
    const publicKey = this.key.publicKey.export({ type: 'spki', format: 'der' }).toString('base64');
    return {
      url: `http://127.0.0.1:${port}/latest.json`,
      product: 'nadri-desktop',
      channel: 'latest',
      publicKeys: [publicKey],
    };
  }

  /**
   * `changes` win over the defaults and go in before signing, so the signature still fits a
   * changed manifest. Another `key` gives a signature that the public key in `settings` does not
   * match.
   */
  offer(content: Buffer, changes: Record<string, unknown> = {}, key: KeyObject = this.key.privateKey): void {
    const file = {
      url: 'package.tgz',
      size: content.length,
      sha512: createHash('sha512').update(content).digest('base64'),
    };
    const manifest = Buffer.from(
      JSON.stringify({
        product: 'nadri-desktop',
        channel: 'latest',
        version: '1.1.0',
        releaseName: 'Новая версия',
        releaseNotes: 'Стало лучше.',
        files: { [`${process.platform}-${process.arch}`]: file },
        ...changes,
      }),
    );
    this.files.set('/latest.json', manifest);
    // Ed25519 takes no separate digest, hence null. The signed bytes are the very ones served.
    this.files.set('/latest.json.sig', Buffer.from(`${sign(null, manifest, key).toString('base64')}\n`));
    this.files.set('/package.tgz', content);
  }
}

import { execFile, spawn } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { extract } from 'tar';
import { UpdateError } from './update-feed';

const LAUNCHER = 'nadri';
/**
 * Its input closes when this process has ended and has released all that it held. The new process must find that,
 * else it would hand over to the dying one and quit.
 */
const START_AFTER_END = 'cat > /dev/null; exec "$0"';

/**
 * An installation that can update itself: "versions/1.2.3" holds a whole application, the link "current" leads to the
 * one that starts. It changes in one step, so there is always a whole version to start.
 */
export class InstalledVersions {
  readonly downloadFolder: string;

  constructor(
    private readonly root: string,
    private readonly runningVersion: string,
  ) {
    this.downloadFolder = join(root, 'downloads');
  }

  /** null when the application does not run from such an installation or may not change it. */
  static find(applicationFolder: string): InstalledVersions | null {
    const versions = dirname(applicationFolder);
    const root = dirname(versions);
    try {
      if (basename(versions) !== 'versions' || !lstatSync(join(root, 'current')).isSymbolicLink())
        return null;
      accessSync(root, constants.W_OK);
      accessSync(versions, constants.W_OK);
      return new InstalledVersions(root, basename(applicationFolder));
    } catch {
      return null;
    }
  }

  /** Removes what interrupted updates left behind and all versions but this one and the one before. */
  cleanUp(): void {
    rmSync(this.downloadFolder, { recursive: true, force: true });
    rmSync(join(this.root, 'current.new'), { force: true });
    const keep = new Set([this.runningVersion, basename(readlinkSync(join(this.root, 'current')))]);
    const others = readdirSync(join(this.root, 'versions'))
      .filter((name) => !keep.has(name))
      .map((name) => ({ name, path: this.folderOf(name) }))
      .map((version) => ({ ...version, installed: statSync(version.path).ctimeMs }))
      .sort((one, other) => other.installed - one.installed);
    const previous = others.find(({ name }) => !name.endsWith('.tmp'));
    for (const version of others)
      if (version !== previous) rmSync(version.path, { recursive: true, force: true });
  }

  async install(version: string, archive: string): Promise<void> {
    // Another user data folder's application was faster, and may already run from there.
    if (basename(readlinkSync(join(this.root, 'current'))) === version) return;
    const unpacked = this.folderOf(`${version}.tmp`);
    const folder = this.folderOf(version);
    try {
      rmSync(unpacked, { recursive: true, force: true });
      mkdirSync(unpacked);
      await extract({ file: archive, cwd: unpacked, strict: true });
      if (!existsSync(join(unpacked, LAUNCHER)))
        throw new UpdateError('integrity: the package has no application');
      // All of it must be on the disk before anything leads there.
      await flush(unpacked);
      rmSync(folder, { recursive: true, force: true });
      renameSync(unpacked, folder);
      const link = join(this.root, 'current.new');
      rmSync(link, { force: true });
      symlinkSync(join('versions', version), link);
      renameSync(link, join(this.root, 'current'));
      await flush(this.root);
    } catch (error) {
      rmSync(unpacked, { recursive: true, force: true });
      throw error;
    }
  }

  /** Starts whatever "current" leads to once this process has ended. */
  startAfterEnd(): void {
    const starter = spawn('/bin/sh', ['-c', START_AFTER_END, join(this.root, 'current', LAUNCHER)], {
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: true,
      cwd: '/',
    });
    starter.on('error', (error) => console.error('[updater] restart failed', error));
    starter.unref();
    (starter.stdin as unknown as { unref(): void }).unref();
  }

  private folderOf(name: string): string {
    return join(this.root, 'versions', name);
  }
}

const run = promisify(execFile);

async function flush(path: string): Promise<void> {
  await run('sync', ['-f', path]);
}

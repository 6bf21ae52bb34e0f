import { execFile, spawn } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  realpathSync,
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
  private unpacked: { version: string; done: Promise<void> } | null = null;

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

  /** Removes what interrupted updates left behind and all versions but those that run and the one before. */
  cleanUp(): void {
    const used = this.versionsOfOthers();
    const keep = new Set([this.runningVersion, basename(readlinkSync(join(this.root, 'current'))), ...used]);
    // Another application may be in the midst of an update.
    const isAlone = used.length === 0;
    if (isAlone) {
      rmSync(this.downloadFolder, { recursive: true, force: true });
      rmSync(join(this.root, 'current.new'), { force: true });
    }
    const others = readdirSync(join(this.root, 'versions'))
      .filter((name) => !keep.has(name) && (isAlone || !name.endsWith('.tmp')))
      .map((name) => ({ name, path: this.folderOf(name) }))
      .map((version) => ({ ...version, installed: statSync(version.path).ctimeMs }))
      .sort((one, other) => other.installed - one.installed);
    const previous = others.find(({ name }) => !name.endsWith('.tmp'));
    for (const version of others)
      if (version !== previous) rmSync(version.path, { recursive: true, force: true });
  }

  /** The long part of installing, which a full disk ends: done before the quit, so that the user hears of it. */
  unpack(version: string, archive: string): Promise<void> {
    if (this.unpacked?.version !== version) {
      const done = this.extract(version, archive).catch((error) => {
        this.unpacked = null;
        throw error;
      });
      this.unpacked = { version, done };
    }
    return this.unpacked.done;
  }

  async install(version: string, archive: string): Promise<void> {
    // Another user data folder's application was faster, and may already run from there.
    if (basename(readlinkSync(join(this.root, 'current'))) === version) return;
    await this.unpack(version, archive);
    const folder = this.folderOf(version);
    rmSync(folder, { recursive: true, force: true });
    renameSync(this.folderOf(`${version}.tmp`), folder);
    const link = join(this.root, 'current.new');
    rmSync(link, { force: true });
    symlinkSync(join('versions', version), link);
    renameSync(link, join(this.root, 'current'));
    await flush(this.root);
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

  private async extract(version: string, archive: string): Promise<void> {
    const unpacked = this.folderOf(`${version}.tmp`);
    try {
      rmSync(unpacked, { recursive: true, force: true });
      mkdirSync(unpacked);
      await extract({ file: archive, cwd: unpacked, strict: true });
      if (!existsSync(join(unpacked, LAUNCHER)))
        throw new UpdateError('integrity: the package has no application');
      // All of it must be on the disk before anything leads there.
      await flush(unpacked);
    } catch (error) {
      rmSync(unpacked, { recursive: true, force: true });
      throw error;
    }
  }

  /** Those from which other user data folders' applications run, maybe for weeks. */
  private versionsOfOthers(): string[] {
    const versions = `${realpathSync(join(this.root, 'versions'))}/`;
    return readdirSync('/proc').flatMap((id) => {
      if (!/^\d+$/.test(id) || Number(id) === process.pid) return [];
      try {
        const program = readlinkSync(`/proc/${id}/exe`);
        return program.startsWith(versions) ? program.slice(versions.length).split('/', 1) : [];
      } catch {
        // It has ended, or is another user's.
        return [];
      }
    });
  }

  private folderOf(name: string): string {
    return join(this.root, 'versions', name);
  }
}

const run = promisify(execFile);

async function flush(path: string): Promise<void> {
  await run('sync', ['-f', path]);
}

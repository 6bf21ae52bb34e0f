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
 * one that starts. It changes in one step, so there is always a whole version to start. Applications of several user
 * data folders may run and update at the same time, so what each of them prepares bears the number of its process.
 */
export class InstalledVersions {
  readonly downloadFolder: string;
  private readonly versions: string;
  private unpacked: { version: string; done: Promise<string> } | null = null;

  constructor(
    private readonly root: string,
    private readonly runningVersion: string,
  ) {
    this.versions = join(root, 'versions');
    this.downloadFolder = join(root, ownName('download'));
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

  /** Removes what interrupted updates left behind and all versions but those in use and the one before. */
  cleanUp(): void {
    const others = this.otherApplications();
    for (const folder of [this.root, this.versions]) {
      for (const name of readdirSync(folder)) {
        const owner = OWN_NAME.exec(name)?.[1];
        if (owner && !others.has(owner)) rmSync(join(folder, name), { recursive: true, force: true });
      }
    }
    const used = new Set([this.runningVersion, this.currentVersion, ...others.values()]);
    const [, ...old] = readdirSync(this.versions)
      .filter((name) => !used.has(name) && !OWN_NAME.test(name))
      .map((name) => join(this.versions, name))
      .map((path) => ({ path, installed: statSync(path).ctimeMs }))
      .sort((one, other) => other.installed - one.installed);
    for (const { path } of old) rmSync(path, { recursive: true, force: true });
  }

  /** The part of installing that takes time and room on the disk. Returns the folder with the whole application. */
  unpack(version: string, archive: string): Promise<string> {
    if (this.unpacked?.version !== version) {
      this.unpacked = { version, done: this.extract(version, archive) };
      this.unpacked.done.catch(() => {
        this.unpacked = null;
      });
    }
    return this.unpacked.done;
  }

  async install(version: string, archive: string): Promise<void> {
    // Another application may be faster, and already run from there.
    const isInstalled = () => this.currentVersion === version;
    const unpacked = isInstalled() ? null : await this.unpack(version, archive);
    if (!unpacked || isInstalled()) return;
    const folder = join(this.versions, version);
    rmSync(folder, { recursive: true, force: true });
    renameSync(unpacked, folder);
    const link = join(this.root, ownName('current'));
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

  private get currentVersion(): string {
    return basename(readlinkSync(join(this.root, 'current')));
  }

  private async extract(version: string, archive: string): Promise<string> {
    const folder = join(this.versions, ownName(version));
    try {
      rmSync(folder, { recursive: true, force: true });
      mkdirSync(folder);
      await extract({ file: archive, cwd: folder, strict: true });
      if (!existsSync(join(folder, LAUNCHER)))
        throw new UpdateError('integrity: the package has no application');
      // All of it must be on the disk before anything leads there.
      await flush(folder);
      return folder;
    } catch (error) {
      rmSync(folder, { recursive: true, force: true });
      throw error;
    }
  }

  /** By process number: the versions from which other applications run, maybe for weeks. */
  private otherApplications(): Map<string, string> {
    const versions = `${realpathSync(this.versions)}/`;
    const found = new Map<string, string>();
    for (const id of readdirSync('/proc')) {
      if (!/^\d+$/.test(id) || id === String(process.pid)) continue;
      try {
        const program = readlinkSync(`/proc/${id}/exe`);
        if (program.startsWith(versions)) found.set(id, program.slice(versions.length).split('/')[0]!);
      } catch {
        // It has ended, or is another user's.
      }
    }
    return found;
  }
}

const ownName = (name: string) => `${name}.${process.pid}.tmp`;
const OWN_NAME = /\.(\d+)\.tmp$/;

const run = promisify(execFile);

async function flush(path: string): Promise<void> {
  await run('sync', ['-f', path]);
}

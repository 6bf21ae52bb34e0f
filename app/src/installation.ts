import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';

/** The folder of the host's entry, which the pages and the bridge scripts share. */
export const hostFolder = import.meta.dirname;
/** The folder of the application's package description. */
export const applicationFolder = join(hostFolder, '..');
/** Icons and sounds; in an installed application also the MLS core program. */
export const resourcesFolder = join(applicationFolder, 'resources');
/** A development run has the source beside it. */
export const isPackaged = !existsSync(join(applicationFolder, 'src/main.ts'));

/** What starts an installed application, also after an update has replaced this version. */
export const launcher = join(
  basename(dirname(applicationFolder)) === 'versions'
    ? join(applicationFolder, '../../current')
    : applicationFolder,
  'nadri',
);

const coreFolder = isPackaged ? resourcesFolder : join(hostFolder, 'core/debug');
export const coreProgram = join(
  coreFolder,
  process.platform === 'win32' ? 'nadri-mls-native.exe' : 'nadri-mls-native',
);

/** Where the operating system keeps a user's application data. */
export function defaultUserDataFolder(environment: Record<string, string | undefined>): string {
  const home = homedir();
  if (process.platform === 'win32') return join(environment['APPDATA'] ?? home, 'Nadri');
  if (process.platform === 'darwin') return join(home, 'Library/Application Support/Nadri');
  return join(environment['XDG_CONFIG_HOME'] || join(home, '.config'), 'Nadri');
}

/*
 * Finds the browser program to run as the page engine. A setting decides alone: it is returned or
 * an error is thrown. Otherwise candidates from PATH and then the platform's fixed places form one
 * ordered list, and the first that passes the check wins. A known wrapper is finally exchanged for
 * the program behind it.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PROGRAMS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
];

/** Preferred to the program on PATH: Debian's wrapper adds extension flags and service keys of its own. */
const BEHIND_WRAPPER: Record<string, string> = { '/usr/bin/chromium': '/usr/lib/chromium/chromium' };

const USUAL_PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  linux: [
    '/usr/lib/chromium/chromium',
    '/usr/lib/chromium-browser/chromium-browser',
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
    '/snap/bin/chromium',
  ],
  darwin: [
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: [
    'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ],
};

export class BrowserNotFoundError extends Error {
  override name = 'BrowserNotFoundError';
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders usually carry the execute permission too, so that check alone would accept them.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export interface BrowserSearch {
  /** The user's own choice. A wrong one is an error, never silently replaced. */
  setting?: string | undefined;
  path?: string | undefined;
  platform?: NodeJS.Platform;
  isProgram?: (path: string) => boolean;
}

/** Finds Chromium, Chrome or Edge: the setting, then PATH, then the usual places. */
export function findBrowser(search: BrowserSearch): string {
  const check = search.isProgram ?? isProgram;
  if (search.setting) {
    if (check(search.setting)) return search.setting;
    throw new BrowserNotFoundError(`Браузерный движок не найден по указанному пути: ${search.setting}`);
  }
  // Empty entries are dropped, since joining one with a name would give a path relative to the
  // working directory.
  const folders = (search.path ?? '').split(delimiter).filter(Boolean);
  // The program's rank counts before the folder's: with /opt/bin:/usr/bin, /usr/bin/chromium comes
  // before /opt/bin/google-chrome.
  const onPath = PROGRAMS.flatMap((program) => folders.map((folder) => join(folder, program)));
  const usual = USUAL_PLACES[search.platform ?? process.platform] ?? [];
  const found = [...onPath, ...usual].find(check);
  if (!found) {
    throw new BrowserNotFoundError('Не найден браузерный движок: установите Chromium, Chrome или Edge.');
  }
  const behind = BEHIND_WRAPPER[found];
  // The wrapper itself stays the answer where the program behind it fails the check.
  return behind && check(behind) ? behind : found;
}

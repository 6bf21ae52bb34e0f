import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PlatformDialogs, PlatformWindow } from '@nadri/desktop-platform/platform';

const DIALOG_TITLE = 'Сохранить файл';
const DEFAULT_NAME = 'file';

/** File systems take names of this many bytes. */
const LONGEST_NAME = 255;

/** The path that the user chose for an attachment; null when cancelled. */
export function askWhereToSave(
  dialogs: PlatformDialogs,
  suggestedName: string,
  parent: PlatformWindow | null,
  otherwise = DEFAULT_NAME,
): Promise<string | null> {
  return dialogs.save({
    title: DIALOG_TITLE,
    defaultPath: join(downloadsFolder(), proposedFileName(suggestedName, otherwise)),
    ...(parent ? { parent } : {}),
  });
}

/**
 * A name for the save dialog from one that another user gave: its last path component, without what no file name may
 * hold or what would show its letters in another order, and short enough for every disk. Never a hidden file: in the
 * home folder, some of them are run at the next sign-in.
 */
export function proposedFileName(suggested: string, otherwise: string): string {
  const parts = suggested.replace(/[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g, '').split(/[/\\]/);
  const name = parts.findLast((part) => part.trim())?.trim() ?? '';
  return shorten(name.replace(/^[.\s]+/, '')) || otherwise;
}

function shorten(name: string): string {
  const extension = /\.[^.]{1,16}$/.exec(name)?.[0] ?? '';
  const room = LONGEST_NAME - Buffer.byteLength(extension);
  let stem = '';
  let length = 0;
  for (const character of name.slice(0, name.length - extension.length)) {
    length += Buffer.byteLength(character);
    if (length > room) break;
    stem += character;
  }
  return stem + extension;
}

/** The user's folder for downloads, under whatever name the desktop gave it. */
export function downloadsFolder(environment: Record<string, string | undefined> = process.env): string {
  const home = environment['HOME'] || homedir();
  const configuration = join(environment['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs');
  const named = existsSync(configuration)
    ? /^XDG_DOWNLOAD_DIR="(.*)"$/m.exec(readFileSync(configuration, 'utf8'))?.[1]
    : undefined;
  const folder = named?.replace(/^\$HOME/, () => home) ?? join(home, 'Downloads');
  return existsSync(folder) ? folder : home;
}

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

type Preferences = { [name: string]: Preferences | unknown };

/** What a browser offers its user and an application must not: above all to keep the account's password. */
const APPLICATION_PREFERENCES: Preferences = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // Our windows have no place for the engine's list of downloads.
  download_bubble: { partial_view_enabled: false },
};

/** Turns the engine's own offers off in its profile, keeping all else. The engine must not run on it. */
export function setApplicationPreferences(profileFolder: string): void {
  const file = join(profileFolder, 'Default', 'Preferences');
  let present: Preferences = {};
  try {
    present = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // A new profile, or one that the engine would start again as well.
  }
  const wanted = merge(present, APPLICATION_PREFERENCES);
  if (isDeepStrictEqual(present, wanted)) return;
  mkdirSync(join(profileFolder, 'Default'), { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(wanted), { mode: 0o600 });
}

function merge(present: Preferences, wanted: Preferences): Preferences {
  const merged = { ...present };
  for (const [name, value] of Object.entries(wanted)) {
    const old = merged[name];
    merged[name] = isGroup(value) ? merge(isGroup(old) ? old : {}, value) : value;
  }
  return merged;
}

function isGroup(value: unknown): value is Preferences {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

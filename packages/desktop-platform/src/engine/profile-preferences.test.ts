/*
 * Runs `setApplicationPreferences` on real temporary profiles: none yet, a used one and one with
 * broken JSON. Each must end with password saving off, and a second call must leave the file
 * alone.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { setApplicationPreferences } from './profile-preferences';

test.each([
  ['a new profile', undefined, {}],
  ['a used one', '{"profile":{"name":"Nadri"},"credentials_enable_service":true}', { name: 'Nadri' }],
  ['a damaged one', '{"profile":', {}],
])('%s never offers to keep passwords', (_name, content, kept) => {
  const folder = mkdtempSync(join(tmpdir(), 'nadri-profile-'));
  const file = join(folder, 'Default/Preferences');
  // Without content even the Default folder is missing, so the call has to create it.
  if (content) {
    mkdirSync(join(folder, 'Default'));
    writeFileSync(file, content);
  }
  setApplicationPreferences(folder);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    credentials_enable_service: false,
    profile: { ...kept, password_manager_enabled: false },
  });
  // From then on the engine alone writes the file: a start on a full disk can't empty it.
  utimesSync(file, 1, 1);
  // The file's time was set to 1 second, read back as 1000 ms; any rewrite would replace it with
  // the present time.
  setApplicationPreferences(folder);
  expect(statSync(file).mtimeMs).toBe(1000);
  rmSync(folder, { recursive: true });
});

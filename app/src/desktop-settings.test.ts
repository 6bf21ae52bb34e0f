/*
 * Tests the settings store against real files in a temporary folder that every test gets anew.
 * Values are read back through a second store on the same path, so that the file answers and not
 * the first store's memory. The last test makes the write itself fail.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { DesktopSettingsStore } from './desktop-settings';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-settings-'));
  // The data folder doesn't exist yet, so the first write has to create it.
  path = join(folder, 'data/desktop-settings.json');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it('keeps the settings in one compact file', () => {
  const store = new DesktopSettingsStore(path);
  store.setCloseBehavior('quit');
  // The text 'true' is not the boolean true, so false is stored.
  store.setLaunchAtLogin('true');
  expect(readFileSync(path, 'utf8')).toBe('{"closeBehavior":"quit","launchAtLogin":false}');
  expect(new DesktopSettingsStore(path).get()).toEqual({ closeBehavior: 'quit', launchAtLogin: false });
});

it.each(['', '[1]', 'null', '{"closeBehavior":"hide","launchAtLogin":"true"}'])(
  'reads a damaged file as the defaults: %s',
  (content) => {
    mkdirSync(join(folder, 'data'));
    writeFileSync(path, content);
    expect(new DesktopSettingsStore(path).get()).toEqual({ closeBehavior: 'ask', launchAtLogin: false });
  },
);

it('keeps a change for this run when it cannot be written, and leaves no temporary file', () => {
  // A folder in the file's place can't be replaced by it.
  mkdirSync(join(path, 'occupied'), { recursive: true });
  const errors: unknown[] = [];
  const store = new DesktopSettingsStore(path, (error) => errors.push(error));
  expect(store.setCloseBehavior('minimize_to_tray')).toBe('minimize_to_tray');
  expect(store.get().closeBehavior).toBe('minimize_to_tray');
  expect(errors).toHaveLength(1);
  // The folder in the way is all that is left, so the failed write has removed what it had begun.
  expect(readdirSync(join(folder, 'data'))).toEqual(['desktop-settings.json']);
});

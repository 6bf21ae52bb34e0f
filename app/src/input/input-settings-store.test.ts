/*
 * Checks the input settings store against real files in a temporary folder that is made anew for
 * each test. Opening a second store on the same path stands for a restart of the application.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { InputSettingsStore } from './input-settings-store';

const CTRL_F5 = { kind: 'keyboard', keycode: 63, modifiers: ['ctrl'] };

let folder: string;
let path: string;
const onWriteError = vi.fn();
const open = () => new InputSettingsStore(path, onWriteError);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-input-'));
  // The `data` folder does not exist yet, so the first write has to create it.
  path = join(folder, 'data/input-settings.json');
  onWriteError.mockClear();
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it('keeps bindings and mode in the file, and push-to-talk only with its binding', () => {
  const store = open();
  expect(store.setMicrophoneActivationMode('push-to-talk')).toEqual({
    ok: false,
    reason: 'missing-push-to-talk-binding',
  });
  store.setBinding('push-to-talk', CTRL_F5);
  store.setMicrophoneActivationMode('push-to-talk');
  expect(readFileSync(path, 'utf8')).toBe(
    '{"version":1,"microphoneActivationMode":"push-to-talk","bindings":{"push-to-talk":' +
      '{"kind":"keyboard","keycode":63,"modifiers":["ctrl"]},"microphone-toggle":null}}',
  );
  const next = open();
  expect(next.get()).toEqual(store.get());
  // Only the binding is taken away here; the mode follows because push-to-talk can't stay on
  // without one.
  expect(next.setBinding('push-to-talk', null).settings?.microphoneActivationMode).toBe('automatic');
});

it('refuses a binding that the other action has, and one that is none', () => {
  const store = open();
  store.setBinding('push-to-talk', CTRL_F5);
  expect(store.setBinding('microphone-toggle', CTRL_F5)).toEqual({
    ok: false,
    conflictAction: 'push-to-talk',
  });
  // Only null removes a binding. Undefined is an invalid value and is refused, with no conflicting
  // action to name.
  expect(store.setBinding('microphone-toggle', undefined)).toEqual({ ok: false });
  // An action's own binding is no conflict with itself.
  expect(store.setBinding('push-to-talk', CTRL_F5).ok).toBe(true);
  expect(store.get().bindings['microphone-toggle']).toBeNull();
});

it('goes on with a change that it could not write', () => {
  // A folder in the file's place makes both reading and the final rename fail, so the store starts
  // from defaults and the write error is reported.
  mkdirSync(path, { recursive: true });
  const store = open();
  expect(store.setBinding('push-to-talk', CTRL_F5).ok).toBe(true);
  expect(store.get().bindings['push-to-talk']).toEqual(CTRL_F5);
  expect(onWriteError).toHaveBeenCalledOnce();
  // The temporary file must be gone after the failed write.
  expect(readdirSync(join(folder, 'data'))).toEqual(['input-settings.json']);
});

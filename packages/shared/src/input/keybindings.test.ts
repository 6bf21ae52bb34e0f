/*
 * Checks how bindings are read, shown and compared, and then how stored settings are repaired. The
 * table of labels sends each value through normalizeKeybinding before formatting, so it covers
 * both steps at once.
 */
import { describe, expect, it } from 'vitest';
import {
  DEFAULT_DEVICE_INPUT_SETTINGS,
  formatKeybinding,
  KEY_NAMES,
  keybindingSignature,
  normalizeDeviceInputSettings,
  normalizeKeybinding,
} from './keybindings';

const F5 = { kind: 'keyboard', keycode: 63, modifiers: [] } as const;

describe('bindings', () => {
  // The first row holds three repairs: the keycode given as text becomes a number, the repeated
  // Shift is dropped, and Ctrl moves ahead of Shift.
  it.each([
    [{ kind: 'keyboard', keycode: '63', modifiers: ['shift', 'ctrl', 'shift'] }, 'Ctrl + Shift + F5'],
    [{ kind: 'mouse', button: 4, modifiers: ['alt'] }, 'Alt + Mouse 4'],
    [{ kind: 'keyboard', keycode: 57, modifiers: ['meta'] }, 'Win + Space'],
    [{ kind: 'keyboard', keycode: 3665, modifiers: [] }, 'Page Down'],
    [{ kind: 'keyboard', keycode: 43, modifiers: [] }, '\\'],
    [{ kind: 'keyboard', keycode: 53, modifiers: [] }, '/'],
    [{ kind: 'keyboard', keycode: 83, modifiers: [] }, 'Numpad .'],
    [{ kind: 'keyboard', keycode: 107, modifiers: [] }, 'F24'],
    [null, 'Не назначено'],
  ])('shows %j as %s', (value, shown) => {
    expect(formatKeybinding(normalizeKeybinding(value))).toBe(shown);
  });

  // A missing list of modifiers is refused, while an empty one is fine. "constructor" turns into
  // NaN, which has no label. Code 1 is Escape, 29 and 3613 are the Ctrl keys, and 84 and 63.5 are
  // not in KEY_NAMES.
  it.each([
    { kind: 'keyboard', keycode: 63 },
    { kind: 'keyboard', keycode: 63, modifiers: ['hyper'] },
    { kind: 'mouse', button: 3, modifiers: [] },
    { kind: 'keyboard', keycode: 'constructor', modifiers: [] },
    { kind: 'wheel', button: 4, modifiers: [] },
    ...[1, 29, 84, 3613, 63.5].map((keycode) => ({ kind: 'keyboard', keycode, modifiers: [] })),
  ])('refuses %j', (value) => {
    expect(normalizeKeybinding(value)).toBeNull();
  });

  // A label lost from one of the runs in KEY_NAMES would also shift the codes after it; the count
  // reveals the loss.
  it('covers the whole table of keys', () => {
    expect(Object.keys(KEY_NAMES)).toHaveLength(104);
  });

  it('tells modifiers from input in signatures', () => {
    expect(keybindingSignature({ ...F5, modifiers: ['ctrl', 'shift'] })).toBe('ctrl+shift|key:63');
    // The bar stays when there are no modifiers.
    expect(keybindingSignature({ kind: 'mouse', button: 4, modifiers: [] })).toBe('|mouse:4');
  });
});

describe('stored settings', () => {
  const bindings = { 'push-to-talk': F5, 'microphone-toggle': F5 };

  // Valid bindings do not help when the version is missing or is not 1.
  it.each([null, [], { bindings }, { version: 2, bindings }])('takes the defaults for %j', (value) => {
    expect(normalizeDeviceInputSettings(value)).toEqual(DEFAULT_DEVICE_INPUT_SETTINGS);
  });

  it('leaves a shared binding to push-to-talk', () => {
    const value = { version: 1, microphoneActivationMode: 'push-to-talk', bindings };
    expect(normalizeDeviceInputSettings(value)).toEqual({
      ...value,
      bindings: { ...bindings, 'microphone-toggle': null },
    });
  });

  // The requested mode falls back to "automatic", which makes the result equal to the defaults.
  it('has no push-to-talk without its binding', () => {
    const value = { version: 1, microphoneActivationMode: 'push-to-talk', bindings: {} };
    expect(normalizeDeviceInputSettings(value)).toEqual(DEFAULT_DEVICE_INPUT_SETTINGS);
  });
});

/** Keys and mouse buttons that work anywhere on the desktop: what can be bound, and how it is shown. */
import { isPlainRecord, ownEntry } from '../values';

/** In order of priority: push-to-talk gets a binding that both actions have. */
export const KEYBINDING_ACTIONS = ['push-to-talk', 'microphone-toggle'] as const;
export type KeybindingAction = (typeof KEYBINDING_ACTIONS)[number];

/** In the order in which they are listed in a binding. */
export const KEYBINDING_MODIFIERS = ['ctrl', 'shift', 'alt', 'meta'] as const;
export type KeybindingModifier = (typeof KEYBINDING_MODIFIERS)[number];

export type Keybinding =
  | { kind: 'keyboard'; keycode: number; modifiers: KeybindingModifier[] }
  | { kind: 'mouse'; button: number; modifiers: KeybindingModifier[] };

export type MicrophoneActivationMode = 'automatic' | 'push-to-talk';

/** The mode is "push-to-talk" only while that action has a binding, and no two actions share one. */
export interface DeviceInputSettings {
  version: 1;
  microphoneActivationMode: MicrophoneActivationMode;
  bindings: Record<KeybindingAction, Keybinding | null>;
}

export const DEFAULT_DEVICE_INPUT_SETTINGS: Readonly<DeviceInputSettings> = {
  version: 1,
  microphoneActivationMode: 'automatic',
  bindings: { 'push-to-talk': null, 'microphone-toggle': null },
};

export const ESCAPE_KEYCODE = 1;
/** Left and right Ctrl, Shift, Alt and Meta. */
const MODIFIER_KEYCODES: ReadonlySet<number> = new Set([29, 3613, 42, 54, 56, 3640, 3675, 3676]);
/** The two side buttons. */
const BINDABLE_MOUSE_BUTTONS: readonly number[] = [4, 5];

const MODIFIER_LABELS: Record<KeybindingModifier, string> = {
  ctrl: 'Ctrl',
  shift: 'Shift',
  alt: 'Alt',
  meta: 'Win',
};

function named(firstCode: number, ...labels: string[]): Record<number, string> {
  return Object.fromEntries(labels.map((label, index) => [firstCode + index, label]));
}

/** The keys that can be bound, by the code that the system's input hook reports, with the label shown to users. */
export const KEY_NAMES: Readonly<Record<number, string>> = {
  ...named(2, ...'1234567890-=', 'Backspace', 'Tab', ...'QWERTYUIOP[]', 'Enter'),
  ...named(30, ...'ASDFGHJKL', ';', "'", '`'),
  ...named(43, '\\', ...'ZXCVBNM,./'),
  55: 'Numpad *',
  ...named(57, 'Space', 'Caps Lock', 'F1', 'F2', 'F3', 'F4', 'F5', 'F6', 'F7', 'F8', 'F9', 'F10'),
  ...named(69, 'Num Lock', 'Scroll Lock'),
  ...named(71, ...[...'789-456+1230.'].map((sign) => `Numpad ${sign}`)),
  ...named(87, 'F11', 'F12'),
  ...named(91, 'F13', 'F14', 'F15'),
  ...named(99, 'F16', 'F17', 'F18', 'F19', 'F20', 'F21', 'F22', 'F23', 'F24'),
  3637: 'Numpad /',
  3639: 'Print Screen',
  3655: 'Home',
  3657: 'Page Up',
  3663: 'End',
  3665: 'Page Down',
  3666: 'Insert',
  3667: 'Delete',
  57416: 'Arrow Up',
  57419: 'Arrow Left',
  57421: 'Arrow Right',
  57424: 'Arrow Down',
};

export function isModifierKeycode(code: number): boolean {
  return MODIFIER_KEYCODES.has(code);
}

export function isCapturableKeyboardKeycode(code: number): boolean {
  return (
    code !== ESCAPE_KEYCODE && !isModifierKeycode(code) && ownEntry(KEY_NAMES, String(code)) !== undefined
  );
}

export function isBindableMouseButton(button: number): boolean {
  return BINDABLE_MOUSE_BUTTONS.includes(button);
}

export function normalizeKeybinding(value: unknown): Keybinding | null {
  if (!isPlainRecord(value)) return null;
  const modifiers = normalizeModifiers(value['modifiers']);
  if (!modifiers) return null;
  if (value['kind'] === 'keyboard') {
    const keycode = Number(value['keycode']);
    return isCapturableKeyboardKeycode(keycode) ? { kind: 'keyboard', keycode, modifiers } : null;
  }
  if (value['kind'] === 'mouse') {
    const button = Number(value['button']);
    return isBindableMouseButton(button) ? { kind: 'mouse', button, modifiers } : null;
  }
  return null;
}

function normalizeModifiers(value: unknown): KeybindingModifier[] | null {
  if (!Array.isArray(value)) return null;
  const known: readonly unknown[] = KEYBINDING_MODIFIERS;
  if (!value.every((modifier) => known.includes(modifier))) return null;
  return KEYBINDING_MODIFIERS.filter((modifier) => value.includes(modifier));
}

/** Equal for equal bindings. */
export function keybindingSignature(binding: Keybinding): string {
  const input = binding.kind === 'keyboard' ? `key:${binding.keycode}` : `mouse:${binding.button}`;
  return `${binding.modifiers.join('+')}|${input}`;
}

/** The first action that has this binding. */
export function findKeybindingAction(
  { bindings }: DeviceInputSettings,
  binding: Keybinding,
  except?: KeybindingAction,
): KeybindingAction | null {
  const signature = keybindingSignature(binding);
  const found = KEYBINDING_ACTIONS.find((action) => {
    const other = bindings[action];
    return action !== except && other && keybindingSignature(other) === signature;
  });
  return found ?? null;
}

/** The other action that already has the binding. */
export function findKeybindingConflict(
  settings: DeviceInputSettings,
  action: KeybindingAction,
  binding: Keybinding,
): KeybindingAction | null {
  return findKeybindingAction(settings, binding, action);
}

export function normalizeDeviceInputSettings(value: unknown): DeviceInputSettings {
  if (!isPlainRecord(value) || value['version'] !== 1) return structuredClone(DEFAULT_DEVICE_INPUT_SETTINGS);
  const bindings = isPlainRecord(value['bindings']) ? value['bindings'] : {};
  const pushToTalk = normalizeKeybinding(bindings['push-to-talk']);
  const toggle = normalizeKeybinding(bindings['microphone-toggle']);
  const isShared = pushToTalk && toggle && keybindingSignature(pushToTalk) === keybindingSignature(toggle);
  const wantsPushToTalk = value['microphoneActivationMode'] === 'push-to-talk';
  return {
    version: 1,
    microphoneActivationMode: wantsPushToTalk && pushToTalk ? 'push-to-talk' : 'automatic',
    bindings: { 'push-to-talk': pushToTalk, 'microphone-toggle': isShared ? null : toggle },
  };
}

/** As shown to the user, for example "Ctrl + Shift + F5". */
export function formatKeybinding(binding: Keybinding | null): string {
  if (!binding) return 'Не назначено';
  const input = binding.kind === 'mouse' ? `Mouse ${binding.button}` : KEY_NAMES[binding.keycode];
  return [...binding.modifiers.map((modifier) => MODIFIER_LABELS[modifier]), input].join(' + ');
}

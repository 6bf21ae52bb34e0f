/*
 * Keeps the input settings in memory and writes them to a JSON file after each accepted change.
 * Both setters check their untyped value first and then go through `change`, which normalizes,
 * stores and saves.
 */
import {
  type DeviceInputSettings,
  findKeybindingConflict,
  type KeybindingAction,
  normalizeDeviceInputSettings,
  normalizeKeybinding,
} from '@nadri/shared/input/keybindings';
import type { InputSettingsUpdateResult } from '../bridge/types';
import type { InputSettingsService } from '../host-services';
import { readJsonFile, writeJsonFile } from '../json-file';

/** The hotkeys and the microphone's mode, in memory and in a file of which this is the only writer. */
export class InputSettingsStore implements InputSettingsService {
  private settings: DeviceInputSettings;

  constructor(
    private readonly path: string,
    /** The change stays in memory and counts as made. */
    private readonly onWriteError: (error: unknown) => void,
  ) {
    this.settings = normalizeDeviceInputSettings(readJsonFile(path));
  }

  get(): DeviceInputSettings {
    // A copy, so that callers can't alter the stored settings past the checks in the setters.
    return structuredClone(this.settings);
  }

  /** null takes the action's binding away. */
  setBinding(action: KeybindingAction, value: unknown): InputSettingsUpdateResult {
    const binding = normalizeKeybinding(value);
    // Normalizing gives no binding both for null and for an invalid value; only null may go on as
    // a removal.
    if (!binding && value !== null) return { ok: false };
    const conflictAction = binding && findKeybindingConflict(this.settings, action, binding);
    if (conflictAction) return { ok: false, conflictAction };
    return this.change({ ...this.settings, bindings: { ...this.settings.bindings, [action]: binding } });
  }

  setMicrophoneActivationMode(value: unknown): InputSettingsUpdateResult {
    // Any value other than `push-to-talk` means `automatic`, so an unknown mode is accepted rather
    // than refused.
    const mode = value === 'push-to-talk' ? 'push-to-talk' : 'automatic';
    if (mode === 'push-to-talk' && !this.settings.bindings['push-to-talk']) {
      return { ok: false, reason: 'missing-push-to-talk-binding' };
    }
    return this.change({ ...this.settings, microphoneActivationMode: mode });
  }

  private change(settings: DeviceInputSettings): InputSettingsUpdateResult {
    // Normalized as a whole because one change can affect another field: removing the push-to-talk
    // binding also sets the mode back to `automatic`.
    this.settings = normalizeDeviceInputSettings(settings);
    try {
      writeJsonFile(this.path, this.settings);
    } catch (error) {
      this.onWriteError(error);
    }
    return { ok: true, settings: this.get() };
  }
}

/*
 * Receives raw key and mouse events from the platform's hook and turns them into push-to-talk and
 * microphone events or, while a capture is open, into a new binding. An event goes from `handle`
 * to `press` or `release`, and a new press goes on to `capture` or `activate`. These steps share
 * the sets of held inputs, so a key that repeats while held counts once. `reset` blocks whatever
 * is held until it is released. After `stop` the controller can't be started again.
 */
import type { GlobalInputEvent, PlatformInput } from '@nadri/desktop-platform/platform';
import {
  type DeviceInputSettings,
  ESCAPE_KEYCODE,
  findKeybindingAction,
  findKeybindingConflict,
  isBindableMouseButton,
  isCapturableKeyboardKeycode,
  KEYBINDING_MODIFIERS,
  type Keybinding,
  type KeybindingAction,
} from '@nadri/shared/input/keybindings';
import type { EventPayload } from '../bridge/contract';
import type { InputSettingsUpdateResult } from '../bridge/types';
import type { GlobalInputService } from '../host-services';

type GlobalInputSemanticEvent =
  | 'push-to-talk:start'
  | 'push-to-talk:end'
  | 'microphone:toggle'
  | 'keybindings:capture-result'
  | 'global-input:status';

/**
 * `emit` and `saveCapturedBinding` are taken out of this object before they are called, so their
 * implementations must not depend on `this`.
 */
export interface GlobalInputOptions {
  hook: PlatformInput;
  settings: DeviceInputSettings;
  emit<Name extends GlobalInputSemanticEvent>(event: Name, ...payload: EventPayload<Name>): void;
  saveCapturedBinding(action: KeybindingAction, binding: Keybinding): InputSettingsUpdateResult;
}

/**
 * Turns keys and buttons pressed anywhere on the desktop into the application's actions. It sees everything typed on
 * the computer, so no event may ever be logged.
 */
export class GlobalInputController implements GlobalInputService {
  private settings: DeviceInputSettings;
  private hook: { stop(): void } | null = null;
  private hasStopped = false;
  private captureAction: KeybindingAction | null = null;
  private readonly pressedInputs = new Set<string>();
  /** Held at the last reset: their presses count again once they were released. */
  private readonly blockedUntilRelease = new Set<string>();
  /**
   * Remembers which action a press started, so the release needs no second lookup: with `key:63`
   * bound together with ctrl, letting go of ctrl first changes nothing, and push-to-talk ends when
   * `key:63` comes up.
   */
  private readonly activeActions = new Map<string, KeybindingAction>();
  private pttActive = false;

  constructor(private readonly options: GlobalInputOptions) {
    this.settings = options.settings;
  }

  async start(): Promise<boolean> {
    if (this.hook) return true;
    const { hook, emit } = this.options;
    try {
      const started = await hook.startHook(
        (event) => this.handle(event),
        (error) => this.fail(error),
      );
      // `stop` may have run during the await, when there was no `hook` to stop yet. The late hook
      // is stopped here, and no status reports it as running.
      if (this.hasStopped) {
        started.stop();
        return false;
      }
      this.hook = started;
    } catch (error) {
      emit('global-input:status', { running: false, error: messageOf(error, 'Global input hook failed') });
      return false;
    }
    emit('global-input:status', { running: true });
    return true;
  }

  /** Permanently. */
  stop(): void {
    this.cancelCapture();
    this.reset();
    this.hasStopped = true;
    const { hook } = this;
    if (!hook) return;
    // Cleared before the call, so that a repeated `stop` returns early instead of stopping the
    // same hook twice.
    this.hook = null;
    try {
      hook.stop();
    } finally {
      this.options.emit('global-input:status', { running: false });
    }
  }

  /**
   * Held inputs must be copied before the set is cleared: repeats of a key that is still down
   * would otherwise count as new presses. A running push-to-talk ends here, since its later
   * release finds no active action.
   */
  reset(): void {
    for (const input of this.pressedInputs) this.blockedUntilRelease.add(input);
    this.pressedInputs.clear();
    this.activeActions.clear();
    this.endPushToTalk();
  }

  updateSettings(settings: DeviceInputSettings): void {
    this.reset();
    this.settings = settings;
  }

  /**
   * Needs a running hook. An earlier capture is first reported as cancelled, and after the reset a
   * key that is already down can't be taken as the new binding until it is pressed anew.
   */
  startCapture(action: KeybindingAction): boolean {
    if (!this.hook) return false;
    this.cancelCapture();
    this.reset();
    this.captureAction = action;
    return true;
  }

  cancelCapture(): void {
    const action = this.captureAction;
    this.captureAction = null;
    if (action) this.options.emit('keybindings:capture-result', { action, status: 'cancelled' });
  }

  /**
   * With a running hook, `stop` emits a status without an error, so the one with the error has to
   * follow it to be the last that listeners get.
   */
  private fail(error: unknown): void {
    this.stop();
    this.options.emit('global-input:status', {
      running: false,
      error: messageOf(error, 'Global input listener failed'),
    });
  }

  private handle(event: GlobalInputEvent): void {
    // Whatever is thrown here, also by `emit` or while saving a binding, goes to `fail` and so
    // stops the controller for good.
    try {
      const isKey = event.type === 'keydown' || event.type === 'keyup';
      if (!isKey && !isBindableMouseButton(event.button)) return;
      const input = isKey ? `key:${event.keycode}` : `mouse:${event.button}`;
      if (event.type === 'keyup' || event.type === 'mouseup') this.release(input);
      else this.press(input, bindingOf(event, isKey));
    } catch (error) {
      this.fail(error);
    }
  }

  private press(input: string, binding: Keybinding): void {
    if (this.blockedUntilRelease.has(input) || this.pressedInputs.has(input)) return;
    this.pressedInputs.add(input);
    if (this.captureAction) this.capture(this.captureAction, binding);
    else this.activate(input, binding);
  }

  private release(input: string): void {
    this.blockedUntilRelease.delete(input);
    this.pressedInputs.delete(input);
    const action = this.activeActions.get(input);
    this.activeActions.delete(input);
    if (action === 'push-to-talk') this.endPushToTalk();
  }

  private activate(input: string, binding: Keybinding): void {
    const action = findKeybindingAction(this.settings, binding);
    if (!action) return;
    this.activeActions.set(input, action);
    if (action === 'microphone-toggle') {
      this.options.emit('microphone:toggle');
    } else if (!this.pttActive) {
      this.pttActive = true;
      this.options.emit('push-to-talk:start');
    }
  }

  private endPushToTalk(): void {
    if (!this.pttActive) return;
    this.pttActive = false;
    this.options.emit('push-to-talk:end');
  }

  private capture(action: KeybindingAction, binding: Keybinding): void {
    if (binding.kind === 'keyboard') {
      const { keycode, modifiers } = binding;
      if (keycode === ESCAPE_KEYCODE && modifiers.length === 0) this.cancelCapture();
      // Returns without touching `captureAction`: a key that can't be bound does not itself end
      // the capture, and the next press is tried.
      if (!isCapturableKeyboardKeycode(keycode)) return;
    }
    // From here on, presses go to `activate` again. The captured input stays in `pressedInputs`
    // without an active action, so its repeats and its release trigger nothing although its
    // binding is already in force.
    this.captureAction = null;
    const { emit, saveCapturedBinding } = this.options;
    const conflictAction = findKeybindingConflict(this.settings, action, binding);
    const saved = conflictAction ? { ok: false, conflictAction } : saveCapturedBinding(action, binding);
    if (saved.ok && saved.settings) {
      this.settings = saved.settings;
      emit('keybindings:capture-result', { action, status: 'captured', binding });
      return;
    }
    // Also the answer when saving was refused without naming another action; `conflictAction` is
    // then left out.
    emit('keybindings:capture-result', {
      action,
      status: 'conflict',
      binding,
      ...(saved.conflictAction ? { conflictAction: saved.conflictAction } : {}),
    });
  }
}

function bindingOf(event: GlobalInputEvent, isKey: boolean): Keybinding {
  // The order is that of `KEYBINDING_MODIFIERS`, whatever order the keys were pressed in; `ctrl`
  // is read from `ctrlKey`.
  const modifiers = KEYBINDING_MODIFIERS.filter((modifier) => event[`${modifier}Key`]);
  return isKey
    ? { kind: 'keyboard', keycode: event.keycode, modifiers }
    : { kind: 'mouse', button: event.button, modifiers };
}

function messageOf(error: unknown, otherwise: string): string {
  return error instanceof Error ? error.message : otherwise;
}

/*
 * Checks the global input controller from outside: a fake hook feeds it key and mouse events, and
 * whatever it emits is collected in `emitted`. Each test builds a controller with `start`, sends
 * events and compares the result of `news`, which also empties the list, so every check sees only
 * what came after the last one. Tests that don't care about the start's own events drop them with
 * a first `news()`.
 */
import type { GlobalInputEvent, PlatformInput } from '@nadri/desktop-platform/platform';
import {
  DEFAULT_DEVICE_INPUT_SETTINGS,
  type DeviceInputSettings,
  type Keybinding,
} from '@nadri/shared/input/keybindings';
import { beforeEach, describe, expect, it } from 'vitest';
import { GlobalInputController } from './global-input-controller';

const F5 = 63;
const F6 = 64;
const ESCAPE = 1;
const CTRL = 29;
const key = (keycode: number, ...modifiers: ('ctrl' | 'shift')[]): Keybinding => ({
  kind: 'keyboard',
  keycode,
  modifiers,
});
const settings = (pushToTalk: Keybinding | null, toggle: Keybinding | null = null): DeviceInputSettings => ({
  ...DEFAULT_DEVICE_INPUT_SETTINGS,
  bindings: { 'push-to-talk': pushToTalk, 'microphone-toggle': toggle },
});

/**
 * `events` is set only between a successful start and its stop, so it also shows whether the hook
 * is running. Setting `failure` makes the start reject with that value.
 */
class FakeHook implements PlatformInput {
  events: ((event: GlobalInputEvent) => void) | null = null;
  exit = (_error: Error) => {};
  failure: unknown = null;

  async startHook(onEvent: (event: GlobalInputEvent) => void, onExit: (error: Error) => void) {
    if (this.failure) throw this.failure;
    this.events = onEvent;
    this.exit = onExit;
    return {
      stop: () => {
        this.events = null;
      },
    };
  }

  /**
   * The type decides whether `code` is a key or a button; the other field is 0. Modifiers are only
   * what this event reports: an earlier `send` of Ctrl isn't remembered.
   */
  send(type: GlobalInputEvent['type'], code: number, ...modifiers: string[]): void {
    const isKey = type.startsWith('key');
    this.events?.({
      type,
      keycode: isKey ? code : 0,
      button: isKey ? 0 : code,
      ctrlKey: modifiers.includes('ctrl'),
      shiftKey: modifiers.includes('shift'),
      altKey: false,
      metaKey: false,
    });
  }
}

let hook: FakeHook;
let emitted: unknown[][];
let controller: GlobalInputController;
let storeRefuses: boolean;

async function start(initial: DeviceInputSettings): Promise<void> {
  controller = new GlobalInputController({
    hook,
    settings: initial,
    // Keeps the arguments as an array; `news` unwraps an event that has no payload to its bare
    // name.
    emit: (...event) => emitted.push(event),
    // Reads `storeRefuses` at the time of the call, so a test can switch it after the start.
    saveCapturedBinding: (action, binding) =>
      storeRefuses
        ? { ok: false }
        : { ok: true, settings: { ...initial, bindings: { ...initial.bindings, [action]: binding } } },
  });
  await controller.start();
}
/** What has been emitted since the last look. */
const news = () => emitted.splice(0).map((event) => (event.length === 1 ? event[0] : event));

beforeEach(() => {
  hook = new FakeHook();
  emitted = [];
  storeRefuses = false;
});

describe('actions', () => {
  it('talk while the key is held, whatever repeats and modifiers do meanwhile', async () => {
    // The binding needs exactly Ctrl: F5 alone and F5 with Ctrl and Shift both start nothing.
    await start(settings(key(F5, 'ctrl')));
    news();
    hook.send('keydown', F5);
    hook.send('keyup', F5);
    hook.send('keydown', F5, 'ctrl', 'shift');
    hook.send('keyup', F5);
    expect(news()).toEqual([]);
    // One press, one start: neither the repeated keydown nor the release of Ctrl ends or restarts
    // it, only the release of F5.
    hook.send('keydown', F5, 'ctrl');
    hook.send('keydown', F5, 'ctrl');
    hook.send('keyup', CTRL);
    hook.send('keydown', F5);
    expect(news()).toEqual(['push-to-talk:start']);
    hook.send('keyup', F5);
    expect(news()).toEqual(['push-to-talk:end']);
  });

  it('toggle once for each press, also of a side button, and never of the others', async () => {
    await start(settings(null, { kind: 'mouse', button: 4, modifiers: [] }));
    news();
    // The second 4 comes without a mouseup between, so it belongs to the same press and doesn't
    // toggle again.
    for (const button of [1, 2, 3, 4, 4]) hook.send('mousedown', button);
    expect(news()).toEqual(['microphone:toggle']);
    hook.send('mouseup', 4);
    hook.send('mousedown', 4);
    expect(news()).toEqual(['microphone:toggle']);
  });

  it('end with any change of the settings, until the key is pressed again', async () => {
    const own = settings(key(F5));
    await start(own);
    hook.send('keydown', F5);
    news();
    // Even the same settings object ends the talk. F5 is still down, so the keydown that follows
    // is a repeat and must not start it anew.
    controller.updateSettings(own);
    hook.send('keydown', F5);
    expect(news()).toEqual(['push-to-talk:end']);
    hook.send('keyup', F5);
    hook.send('keydown', F5);
    expect(news()).toEqual(['push-to-talk:start']);
  });
});

describe('capturing a binding', () => {
  it('takes the first key that can be bound, and not the one that asked for it', async () => {
    await start(settings(null));
    const enter = 28;
    // Enter is already down when the capture begins, so its next keydown is a repeat and isn't
    // taken.
    hook.send('keydown', enter);
    news();
    expect(controller.startCapture('push-to-talk')).toBe(true);
    hook.send('keydown', enter);
    // Escape with a modifier neither cancels the capture nor becomes the binding, and a modifier
    // key alone isn't enough for one.
    hook.send('keydown', ESCAPE, 'shift');
    hook.send('keydown', CTRL, 'ctrl');
    expect(news()).toEqual([]);
    hook.send('keydown', F5, 'ctrl');
    const binding = key(F5, 'ctrl');
    expect(news()).toEqual([
      ['keybindings:capture-result', { action: 'push-to-talk', status: 'captured', binding }],
    ]);
    // The press that was captured doesn't act as push-to-talk. The next one does, although the
    // test never calls `updateSettings`: the controller puts the saved binding to use by itself.
    hook.send('keyup', F5);
    expect(news()).toEqual([]);
    hook.send('keydown', F5, 'ctrl');
    expect(news()).toEqual(['push-to-talk:start']);
  });

  it('ends with Escape, with another capture and with the hook', async () => {
    await start(settings(null));
    news();
    const cancelled = (action: string) => ['keybindings:capture-result', { action, status: 'cancelled' }];
    controller.startCapture('push-to-talk');
    // The second capture cancels the first, whose result carries its own action.
    controller.startCapture('microphone-toggle');
    expect(news()).toEqual([cancelled('push-to-talk')]);
    hook.send('keydown', ESCAPE);
    expect(news()).toEqual([cancelled('microphone-toggle')]);
    hook.send('keyup', ESCAPE);
    controller.startCapture('push-to-talk');
    // The cancelled capture is reported before the hook's new status.
    controller.stop();
    expect(news()).toEqual([cancelled('push-to-talk'), ['global-input:status', { running: false }]]);
  });

  it('reports a binding that is taken, and one that the store refuses', async () => {
    await start(settings(key(F5)));
    news();
    controller.startCapture('microphone-toggle');
    // F5 belongs to push-to-talk, so the result names that action. When the store refuses F6
    // below, the status is the same but there is no action to name.
    hook.send('keydown', F5);
    const conflict = { action: 'microphone-toggle', status: 'conflict' };
    expect(news()).toEqual([
      ['keybindings:capture-result', { ...conflict, binding: key(F5), conflictAction: 'push-to-talk' }],
    ]);
    storeRefuses = true;
    controller.startCapture('microphone-toggle');
    hook.send('keydown', F6);
    expect(news()).toEqual([['keybindings:capture-result', { ...conflict, binding: key(F6) }]]);
  });
});

describe('the hook', () => {
  it.each([
    [new Error('no display'), 'no display'],
    ['odd', 'Global input hook failed'],
  ])('that does not start leaves no capture waiting for a key', async (failure, error) => {
    // An Error gives its own message; the thrown string 'odd' is replaced by a fixed text.
    hook.failure = failure;
    await start(settings(key(F5)));
    expect(news()).toEqual([['global-input:status', { running: false, error }]]);
    expect(controller.startCapture('push-to-talk')).toBe(false);
  });

  it('that ends by itself ends push-to-talk', async () => {
    await start(settings(key(F5)));
    hook.send('keydown', F5);
    news();
    // Push-to-talk ends first, then the status comes twice: the plain stop, and the reason for it.
    hook.exit(new Error('gone'));
    expect(news()).toEqual([
      'push-to-talk:end',
      ['global-input:status', { running: false }],
      ['global-input:status', { running: false, error: 'gone' }],
    ]);
  });

  it('does not outlive a stop that came while it started', async () => {
    // Not awaited yet: `start` runs up to its first await, so `controller` is already the new one
    // when `stop` reaches it, with the start still unfinished.
    const started = start(settings(key(F5)));
    controller.stop();
    await started;
    // null means that no hook is left listening once the start has settled.
    expect(hook.events).toBeNull();
  });
});

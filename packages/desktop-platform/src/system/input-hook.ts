import { spawn } from 'node:child_process';
import { createRequire } from 'node:module';
import type { GlobalInputEvent, PlatformInput } from '../platform';

const startTimeLimit = 10_000;

/**
 * Runs in a process of its own, since the hook's library aborts the process when the display can't be opened.
 * Given as text, it starts alike from sources and from a bundle. Numbers are the library's event types.
 */
const childScript = `
const { uIOhook } = require(process.argv[1]);
const names = { 4: 'keydown', 5: 'keyup', 7: 'mousedown', 8: 'mouseup' };
uIOhook.on('input', (event) => {
  const type = names[event.type];
  if (!type || !process.connected) return;
  const { keycode = 0, ctrlKey, altKey, shiftKey, metaKey } = event;
  process.send({ type, keycode, button: Number(event.button ?? 0), ctrlKey, altKey, shiftKey, metaKey });
});
process.on('disconnect', () => process.exit());
uIOhook.start();
process.send('started');
`;

/** The keypad's digits and its decimal sign, which report this much more while Num Lock is off. */
const numLockOffOffset = 0xee00;
const firstKeypadCode = 71;
const lastKeypadCode = 83;

function withoutNumLock(keycode: number): number {
  const code = keycode - numLockOffOffset;
  return code >= firstKeypadCode && code <= lastKeypadCode ? code : keycode;
}

/** What the hook reports is never logged: it sees every key typed on the computer. */
export class ChildInputHook implements PlatformInput {
  #stops = new Set<() => void>();

  startHook(
    onEvent: (event: GlobalInputEvent) => void,
    onExit: (error: Error) => void,
  ): Promise<{ stop(): void }> {
    if (process.env.XDG_SESSION_TYPE === 'wayland')
      console.warn('In a Wayland session global keys may work only while an X11 window has the focus.');
    return new Promise((resolve, reject) => {
      const library = createRequire(import.meta.url).resolve('uiohook-napi');
      const { NODE_OPTIONS: _, ...environment } = process.env;
      const child = spawn(process.execPath, ['-e', childScript, library], {
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
        env: environment,
      });
      let state: 'starting' | 'running' | 'ended' = 'starting';
      const end = () => {
        state = 'ended';
        clearTimeout(timer);
        this.#stops.delete(end);
        child.kill();
      };
      const fail = (error: Error) => {
        const previous = state;
        end();
        if (previous === 'starting') reject(error);
        if (previous === 'running') onExit(error);
      };
      const timer = setTimeout(() => fail(new Error('The input hook did not start')), startTimeLimit);
      this.#stops.add(end);
      child.on('error', fail);
      child.on('exit', (code, signal) => fail(new Error(`The input hook ended (${signal ?? code})`)));
      child.on('message', (message) => {
        if (message === 'started' && state === 'starting') {
          state = 'running';
          clearTimeout(timer);
          resolve({ stop: end });
        } else if (state === 'running') {
          const event = message as GlobalInputEvent;
          onEvent({ ...event, keycode: withoutNumLock(event.keycode) });
        }
      });
    });
  }

  close(): void {
    for (const stop of [...this.#stops]) stop();
  }
}

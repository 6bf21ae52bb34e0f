/*
 * Runs the whole contract against an application started on an in-memory platform with recording
 * services. One start in `beforeAll` serves all tests, and they share its windows, session and
 * `calls` list, so their order matters. The refusals come first, while `calls` is still empty;
 * then each permitted call is made; the last test signs the user out. `outcome` makes each call
 * and turns errors into values, so that refusals of both sorts can be compared.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { startApplication } from './application';
import { type ChannelName, channels } from './bridge/contract';
import { REFUSALS, SOUND_ARGUMENTS } from './testing/channel-cases';
import { MemoryPlatform, type MemoryWindow } from './testing/memory-platform';
import { createTestServices } from './testing/test-services';

describe('every channel', () => {
  const folder = mkdtempSync(join(tmpdir(), 'nadri-channels-'));
  const platform = new MemoryPlatform(join(folder, 'data'));
  // The services get this object before any viewer window exists, so `beforeAll` fills its fields
  // and must not replace the object.
  const viewer = { image: null as MemoryWindow | null, stream: null as MemoryWindow | null };
  const { services, calls } = createTestServices(viewer);
  let main: MemoryWindow;
  let stranger: MemoryWindow;

  beforeAll(async () => {
    vi.spyOn(console, 'info').mockImplementation(() => {});
    vi.spyOn(console, 'error').mockImplementation(() => {});
    mkdirSync(join(folder, 'bridge'));
    writeFileSync(join(folder, 'bridge/main-window.bridge.js'), '');
    await startApplication({
      platform,
      environment: {},
      hostFolder: folder,
      resourcesFolder: folder,
      apiOrigin: 'http://127.0.0.1:3000',
      createServices: () => services,
    });
    main = platform.opened[0] as MemoryWindow;
    // Made with the same options as the main window, so only its identity can tell the two apart.
    stranger = platform.windows.create(main.options);
    viewer.image = platform.windows.create(main.options);
    viewer.stream = platform.windows.create(main.options);
    platform.call(main, 'save-session', { accessToken: 'a', refreshToken: 'r' });
    // Forgets what the start and the sign-in recorded, so that the first test can expect an empty
    // list.
    calls.length = 0;
  });

  afterAll(() => rmSync(folder, { recursive: true, force: true }));

  const outcome = async (sender: MemoryWindow, name: ChannelName, args: unknown[]) => {
    try {
      // The `await` has to be inside the `try`; a rejected promise returned as it is would pass
      // the `catch` by.
      return await platform.call(sender, name, ...args);
    } catch (error) {
      return error;
    }
  };

  it.each(Object.keys(REFUSALS) as ChannelName[])(
    'refuses the wrong window and bad arguments: %s',
    async (name) => {
      const { stranger: refused, malformed = [] } = REFUSALS[name];
      const from = (channels[name] as { from?: string }).from;
      // A channel without `from` belongs to the main window. The lookup is made inside the test
      // because the viewer windows are null while the cases are being collected.
      const permitted = { 'image-viewer': viewer.image, 'stream-viewer': viewer.stream }[from ?? ''] ?? main;
      for (const window of [stranger, main, viewer.image, viewer.stream]) {
        if (!window || window === permitted) continue;
        expect(await outcome(window, name, SOUND_ARGUMENTS[name] ?? [])).toEqual(refused);
      }
      // Bad arguments come from the permitted window, so the refusal can only be due to the
      // arguments.
      for (const [args, answer] of malformed) expect(await outcome(permitted, name, args)).toEqual(answer);
      // No refused call may have reached a service, and the token must have outlived the refused
      // `save-session` and `remove-token`.
      expect(calls).toEqual([]);
      expect(platform.call(main, 'get-token')).toBe('a');
    },
  );

  it('serves the window that may ask', async () => {
    for (const name of Object.keys(channels) as ChannelName[]) {
      // Signing out here would make the channels after it fail for want of a session.
      if (name === 'remove-token' || name.startsWith('app-close')) continue;
      const from = (channels[name] as { from?: string }).from;
      const window = { 'image-viewer': viewer.image, 'stream-viewer': viewer.stream }[from ?? ''] ?? main;
      expect(await outcome(window, name, SOUND_ARGUMENTS[name] ?? []), name).not.toBeInstanceOf(Error);
    }
    expect(platform.clipboardText).toBe('stolen');
    expect(main.editCommands).toEqual(['paste']);
    expect(platform.httpCacheClears).toBe(1);
  });

  it('needs a signed-in user for attachments and their viewer', async () => {
    platform.call(main, 'remove-token');
    // The session is checked before the arguments, so the empty payload is never looked at.
    expect(await outcome(main, 'image-viewer:open', [{}])).toBe(false);
    expect(await outcome(main, 'attachments:save', SOUND_ARGUMENTS['attachments:save'] ?? [])).toEqual(
      new Error('Нет активной сессии'),
    );
  });
});

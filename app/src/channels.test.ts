import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { startApplication } from './application';
import { type ChannelName, channels } from './bridge/contract';
import { MemoryPlatform, type MemoryWindow } from './testing/memory-platform';
import { createTestServices } from './testing/test-services';

const NOTHING = null;
const REFUSED = { ok: false };
const part = { requestId: 'a'.repeat(36), url: 'https://storage.example/part', body: new Uint8Array(1) };

/** What a page learns from a window that may not ask, and from arguments that are wrong. */
const REFUSALS: Record<ChannelName, { stranger: unknown; malformed?: [unknown[], unknown][] }> = {
  'updater:get-state': { stranger: NOTHING },
  'updater:check': { stranger: NOTHING },
  'updater:download': { stranger: NOTHING },
  'updater:install': { stranger: NOTHING },
  'updater:dismiss-post-update-summary': { stranger: NOTHING },
  'updater:ui-delivered': { stranger: NOTHING, malformed: [[['checking'], NOTHING]] },
  'crypto:recovery-screen': { stranger: NOTHING, malformed: [[['yes'], NOTHING]] },
  'crypto:save-recovery-file': {
    stranger: new Error('Invalid recovery file'),
    malformed: [
      [[`NADRI1${'-0123456789ABCDEF'.slice(0, 9).repeat(8)}`], new Error('Invalid recovery file')],
      [[`NADRI1${'-0123abcd'.repeat(9)}`], new Error('Invalid recovery file')],
    ],
  },
  'crypto:invoke': {
    stranger: new Error('Invalid crypto IPC'),
    malformed: [
      [['user', 'identity', null], new Error('Invalid crypto IPC')],
      [['user', 'identity', []], new Error('Invalid crypto IPC')],
      [[1, 'identity', {}], new Error('Invalid crypto IPC')],
    ],
  },
  'history:purge-resources': { stranger: new Error('Invalid history cleanup IPC') },
  'crypto:preview-resource': { stranger: NOTHING, malformed: [[['https://a.example'], NOTHING]] },
  'save-session': { stranger: NOTHING, malformed: [[[{ accessToken: 'a' }], true]] },
  'remove-token': { stranger: NOTHING },
  'get-token': { stranger: NOTHING },
  'get-session': { stranger: NOTHING },
  'input-settings:get': { stranger: NOTHING },
  'input-settings:set-activation-mode': { stranger: REFUSED },
  'keybindings:set': { stranger: REFUSED, malformed: [[['mute', null], REFUSED]] },
  'keybindings:capture-start': { stranger: false, malformed: [[['mute'], false]] },
  'keybindings:capture-cancel': { stranger: NOTHING },
  'app-settings:get-close-behavior': { stranger: NOTHING },
  'app-settings:set-close-behavior': { stranger: 'ask' },
  'app-settings:get-launch-at-login': { stranger: { enabled: false, ok: false } },
  'app-settings:set-launch-at-login': {
    stranger: { enabled: false, ok: true },
    malformed: [[['true'], { enabled: false, ok: true }]],
  },
  'app-close:respond': {
    stranger: REFUSED,
    malformed: [
      [[{ action: 'quit' }], REFUSED],
      [[{ action: 'hide', remember: true }], REFUSED],
    ],
  },
  'app-close:renderer-ready': { stranger: NOTHING },
  'app:shutdown-ready': { stranger: NOTHING, malformed: [[['1'], NOTHING]] },
  'clipboard:write-text': { stranger: NOTHING, malformed: [[[5], NOTHING]] },
  'editor:command': { stranger: NOTHING, malformed: [[['delete'], NOTHING]] },
  'invite:consume': { stranger: NOTHING },
  'user-link:consume': { stranger: NOTHING },
  'notifications:get-sound-url': { stranger: NOTHING },
  'sounds:get-data': { stranger: NOTHING, malformed: [[['../secret'], new Error('Unknown call sound')]] },
  'audio:ensure-output-unmuted': { stranger: NOTHING },
  'telemetry:get-resource-metrics': { stranger: NOTHING },
  'telemetry:get-runtime-diagnostics': { stranger: NOTHING },
  'notifications:show': { stranger: false, malformed: [[[{ title: 'A' }], false]] },
  'attachments:save-decrypted': {
    stranger: new Error('Invalid decrypted attachment save'),
    malformed: [
      [
        [{ bytes: new Uint8Array(32 * 1024 * 1024 + 1), suggestedName: 'a' }],
        new Error('Invalid decrypted attachment save'),
      ],
    ],
  },
  'attachments:save': { stranger: new Error('Нет активной сессии') },
  'attachments:upload-s3-part': {
    stranger: new Error('Invalid S3 part upload request'),
    malformed: [
      [[{ ...part, requestId: 'g'.repeat(36) }], new Error('Invalid S3 part upload request')],
      [[{ ...part, body: new Uint8Array(8 * 1024 * 1024 + 1) }], new Error('Invalid S3 part upload request')],
    ],
  },
  'attachments:cancel-s3-part': { stranger: NOTHING, malformed: [[[1], NOTHING]] },
  'display-media:list-sources': { stranger: [] },
  'display-media:select-source': { stranger: NOTHING, malformed: [[[1], NOTHING]] },
  'stream-viewer:open': {
    stranger: false,
    malformed: [[[{ streamId: '', title: 'a', channelName: 'b' }], false]],
  },
  'stream-viewer:frame': {
    stranger: NOTHING,
    malformed: [[['stream', new Uint8Array(2_000_001)], NOTHING]],
  },
  'stream-viewer:end': { stranger: NOTHING, malformed: [[[1], NOTHING]] },
  'stream-viewer:toggle-fullscreen': { stranger: false },
  'image-viewer:open': { stranger: false },
  'image-viewer:get-state': { stranger: NOTHING },
  'image-viewer:get-image-source': { stranger: NOTHING, malformed: [[[1], NOTHING]] },
  'image-viewer:save-original': { stranger: false, malformed: [[[1], false]] },
  'image-viewer:set-active-index': { stranger: false, malformed: [[[1.5], false]] },
  'image-viewer:close': { stranger: NOTHING },
  'links:open-external': {
    stranger: new Error('Недопустимый адрес ссылки'),
    malformed: [[[1], new Error('Недопустимый адрес ссылки')]],
  },
  'send-request': { stranger: new Error('Invalid request') },
  'get-chats': { stranger: { chats: [] } },
  'get-messages': { stranger: { messages: [], hasMore: false } },
  'send-message': { stranger: new Error('No token') },
  'create-group-chat': { stranger: new Error('No token') },
  'get-participants': { stranger: [] },
  'mark-as-read': { stranger: NOTHING },
};

/** Sound arguments, so that only the sender can be the reason of a refusal. */
const ARGUMENTS: Partial<Record<ChannelName, unknown[]>> = {
  'updater:ui-delivered': ['available'],
  'crypto:recovery-screen': [true],
  'crypto:save-recovery-file': [`NADRI1${'-0123ABCD'.repeat(9)}`],
  'crypto:invoke': ['user', 'identity', {}],
  'crypto:preview-resource': ['https://a.example', false],
  'save-session': [{ accessToken: 'stolen', refreshToken: 'stolen' }],
  'keybindings:set': ['push-to-talk', null],
  'keybindings:capture-start': ['push-to-talk'],
  'app-settings:set-close-behavior': ['quit'],
  'app-settings:set-launch-at-login': [true],
  'app-close:respond': [{ action: 'quit', remember: true }],
  'app:shutdown-ready': [1],
  'clipboard:write-text': ['stolen'],
  'editor:command': ['paste'],
  'sounds:get-data': ['calling'],
  'notifications:show': [{ title: 'A', body: 'B', kind: 'message' }],
  'attachments:save-decrypted': [{ bytes: new Uint8Array(1), suggestedName: 'a' }],
  'attachments:save': [{ url: '/attachments/1', suggestedName: 'a' }],
  'attachments:upload-s3-part': [part],
  'attachments:cancel-s3-part': ['id'],
  'display-media:select-source': ['screen:1', true],
  'stream-viewer:open': [{ streamId: '1', title: 'a', channelName: 'b' }],
  'stream-viewer:frame': ['1', new Uint8Array(1)],
  'stream-viewer:end': ['1'],
  'image-viewer:get-image-source': ['1'],
  'image-viewer:save-original': ['1'],
  'image-viewer:set-active-index': [0],
  'links:open-external': ['https://a.example'],
  'send-request': ['/path', {}],
  'get-messages': ['chat'],
  'send-message': ['chat', 'text'],
  'create-group-chat': ['name', []],
  'get-participants': ['chat'],
  'mark-as-read': ['message', 'chat'],
};

describe('every channel', () => {
  const folder = mkdtempSync(join(tmpdir(), 'nadri-channels-'));
  const platform = new MemoryPlatform(join(folder, 'data'));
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
    stranger = platform.windows.create(main.options);
    viewer.image = platform.windows.create(main.options);
    viewer.stream = platform.windows.create(main.options);
    platform.call(main, 'save-session', { accessToken: 'a', refreshToken: 'r' });
    calls.length = 0;
  });

  afterAll(() => rmSync(folder, { recursive: true, force: true }));

  const outcome = async (sender: MemoryWindow, name: ChannelName, args: unknown[]) => {
    try {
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
      const permitted = { 'image-viewer': viewer.image, 'stream-viewer': viewer.stream }[from ?? ''] ?? main;
      for (const window of [stranger, main, viewer.image, viewer.stream]) {
        if (!window || window === permitted) continue;
        expect(await outcome(window, name, ARGUMENTS[name] ?? [])).toEqual(refused);
      }
      for (const [args, answer] of malformed) expect(await outcome(permitted, name, args)).toEqual(answer);
      expect(calls).toEqual([]);
      expect(platform.call(main, 'get-token')).toBe('a');
    },
  );

  it('serves the window that may ask', async () => {
    for (const name of Object.keys(channels) as ChannelName[]) {
      if (name === 'remove-token' || name.startsWith('app-close')) continue;
      const from = (channels[name] as { from?: string }).from;
      const window = { 'image-viewer': viewer.image, 'stream-viewer': viewer.stream }[from ?? ''] ?? main;
      expect(await outcome(window, name, ARGUMENTS[name] ?? []), name).not.toBeInstanceOf(Error);
    }
    expect(platform.clipboardText).toBe('stolen');
    expect(main.editCommands).toEqual(['paste']);
    expect(platform.httpCacheClears).toBe(1);
  });

  it('needs a signed-in user for attachments and their viewer', async () => {
    platform.call(main, 'remove-token');
    expect(await outcome(main, 'image-viewer:open', [{}])).toBe(false);
    expect(await outcome(main, 'attachments:save', ARGUMENTS['attachments:save'] ?? [])).toEqual(
      new Error('Нет активной сессии'),
    );
  });
});

/*
 * Checks what notifications show and open, how their icons are drawn and that the sound files
 * exist. The click helper shows one notification on a MemoryPlatform whose show is spied on, runs
 * the click handler passed to it and returns what was sent to the page, the button labels and the
 * texts. The icon and sound tests do without the helper.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { type DesktopNotificationPayload, SYSTEM_SOUND_NAMES } from '../bridge/types';
import type { HostContext } from '../host-services';
import { MemoryPlatform } from '../testing/memory-platform';
import { NativeNotifications } from './native-notifications';
import { notificationIcon } from './notification-icon';
import { SystemSounds } from './system-sounds';

const stream = { communityId: 'c', channelId: 'ch', userId: 'u' };

/**
 * The given fields replace those of a plain message that has no chat, so a test names just what
 * matters to it.
 */
async function click(payload: Partial<DesktopNotificationPayload>, hasWindow = true, os = 'linux') {
  const platform = new MemoryPlatform(tmpdir(), [], os);
  const show = vi.spyOn(platform.notifications, 'show');
  const sendToMain = vi.fn();
  const context = { platform, sendToMain, showMainWindow: () => hasWindow } as unknown as HostContext;
  await new NativeNotifications(context).show({ kind: 'message', title: 'Анна', body: 'Привет', ...payload });
  // The platform in memory declares its show without parameters, so the recorded arguments need
  // the type of the real interface.
  const [options] = show.mock.calls[0] as unknown as Parameters<
    HostContext['platform']['notifications']['show']
  >;
  options.onClick();
  return {
    sent: sendToMain.mock.calls[0],
    actions: options.actions?.map(({ label }) => label),
    texts: [options.title, options.body],
  };
}

describe('a click on a notification', () => {
  it.each([
    ['a chat', { chatId: '7' }, ['notifications:open-chat', '7']],
    ['a call without a chat', { kind: 'call', chatId: '' }, undefined],
    ['a stream', { kind: 'stream', chatId: '7', ...stream }, ['notifications:open-stream', stream]],
    [
      'a stream of nobody',
      { kind: 'stream', chatId: '7', ...stream, userId: '' },
      ['notifications:open-chat', '7'],
    ],
  ] as const)('opens %s', async (_, payload, sent) => {
    expect((await click(payload)).sent).toEqual(sent);
  });

  it('does nothing without a window', async () => {
    // The chat is given, so it is the missing window alone that stops the message.
    expect((await click({ chatId: '7' }, false)).sent).toBeUndefined();
  });
});

it('shows a text with characters that the system refuses', async () => {
  expect((await click({ title: 'Ан\0на', body: '\0' })).texts).toEqual(['Анна', '']);
});

it('offers a button for streams on Windows only', async () => {
  const payload = { kind: 'stream', ...stream } as const;
  expect((await click(payload, true, 'win32')).actions).toEqual(['Смотреть трансляцию']);
  expect((await click({ chatId: '7' }, true, 'win32')).actions).toBeUndefined();
  expect((await click(payload)).actions).toBeUndefined();
});

it('draws an icon for each kind, and the speech bubble for any other', () => {
  const icons = ['message', 'image', 'file', 'call', 'stream'].map(notificationIcon);
  expect(new Set(icons.map((icon) => Buffer.from(icon).toString('base64'))).size).toBe(5);
  expect(icons[0]).toHaveLength(64 * 64 * 4);
  // Pixel 32 of the top row lies between the rounded corners and above the glyph, so it shows the
  // bare background at full opacity.
  expect([...icons[0]!.subarray(32 * 4, 33 * 4)]).toEqual([0x58, 0x65, 0xf2, 255]);
  // The unknown kind gets the very array kept for 'message', not an equal copy.
  expect(notificationIcon('constructor')).toBe(icons[0]);
});

it('has a sound file for every name', async () => {
  const sounds = new SystemSounds(join(import.meta.dirname, '../../resources/sounds'), '');
  const files = await Promise.all(SYSTEM_SOUND_NAMES.map((name) => sounds.data(name)));
  // Comparing contents also finds two names that lead to the same sound; a file that cannot be
  // read already rejects above.
  expect(new Set(files.map((file) => Buffer.from(file).toString('base64'))).size).toBe(10);
});

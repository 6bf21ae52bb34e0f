/*
 * Runs the page's API on a bridge held in memory: `sent` collects what goes to the host, and
 * `raise` plays the host by calling a channel's listeners. One test looks at defaults and dropped
 * answers, the other at the handshake before a quit.
 */
import type { PageBridge } from '@nadri/desktop-platform/page-bridge';
import { expect, it, vi } from 'vitest';
import { bridgeCalls } from './bridge-calls';
import { createDesktopApi } from './desktop-api';

function createBridge() {
  const sent: unknown[][] = [];
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const note = (channel: string, ...args: unknown[]) => {
    sent.push([channel, ...args]);
    return null;
  };
  const bridge: PageBridge = {
    invoke: async (...call) => note(...call),
    send: (...call) => void note(...call),
    sendSync: (...call) => note(...call),
    on: (channel, listener) => {
      const all = listeners.get(channel) ?? new Set();
      // `add` returns the set itself, so the stored set is the one that the function below deletes
      // from.
      listeners.set(channel, all.add(listener));
      return () => all.delete(listener);
    },
    expose: () => {},
  };
  const api = createDesktopApi(bridgeCalls(bridge), bridge.on, 'linux');
  const raise = (channel: string, ...args: unknown[]) => {
    for (const listener of listeners.get(channel) ?? []) listener(...args);
  };
  return { api, sent, raise };
}

it('fills in what the host expects', async () => {
  const { api, sent } = createBridge();
  await api.invokeCrypto('user', 'identity');
  await api.selectDisplayMediaSource(null);
  // The bridge answers null here, so undefined proves that the answer is dropped.
  expect(api.saveSession('a', 'r')).toBeUndefined();
  expect(sent).toEqual([
    ['crypto:invoke', 'user', 'identity', {}],
    ['display-media:select-source', null, false],
    ['save-session', { accessToken: 'a', refreshToken: 'r' }],
  ]);
});

it('releases the quitting host whatever the page does', async () => {
  const { api, sent, raise } = createBridge();
  const failures = [
    () => Promise.reject(new Error('late')),
    () => {
      throw new Error('at once');
    },
  ];
  for (const [index, fail] of failures.entries()) {
    const unsubscribe = api.onBeforeQuit(fail);
    raise('app:before-quit', index);
    await vi.waitFor(() => expect(sent).toContainEqual(['app:shutdown-ready', index]));
    unsubscribe();
  }
  // Both listeners have been removed by now; a third entry in `sent` would mean that one was still
  // there.
  raise('app:before-quit', 7);
  await Promise.resolve();
  expect(sent).toHaveLength(2);
});

/*
 * Pins the order in which messages and requests from one page reach their handlers.
 */
import { expect, test } from 'vitest';
import type { PlatformWindow } from '../platform';
import { MessageRouter } from './message-router';

test('a message is heard before the request that the page made after it', async () => {
  const router = new MessageRouter();
  const heard: unknown[] = [];
  router.on('message', () => void heard.push('message'));
  router.handle('request', () => void heard.push('request'));
  // One packet can bring both.
  const peer = router.peerOf({} as PlatformWindow);
  // Not awaited: if the listener started any later than this call, 'request' would be heard first.
  peer.onSend('message', []);
  await peer.onCall('request', []);
  expect(heard).toEqual(['message', 'request']);
});

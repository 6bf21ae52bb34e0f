/*
 * Checks with simulated time that silence alone makes the service give up a client.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { Signalling } from './signalling';

class FakeSocket extends EventEmitter {
  send(): void {}
  terminate(): void {
    this.emit('close');
  }
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('gives up a client whose network is gone, although its socket stays open', () => {
  const gone = vi.fn();
  const signalling = new Signalling(() => {}, gone);
  const socket = new FakeSocket();
  signalling.use(socket as unknown as WebSocket, { case: 'pong', value: 0n });
  // Twelve messages, 5 seconds apart, each restart the silence timer.
  for (let second = 0; second < 60; second += 5) {
    vi.advanceTimersByTime(5000);
    socket.emit('message', Buffer.alloc(0));
  }
  expect(gone).not.toHaveBeenCalled();
  // After the last message, 20 seconds of silence end the socket and 20 more of absence give up
  // the client, so 39 seconds are too few and 41 suffice.
  vi.advanceTimersByTime(39_000);
  expect(gone).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2000);
  expect(gone).toHaveBeenCalledOnce();
  expect(vi.getTimerCount()).toBe(0);
});

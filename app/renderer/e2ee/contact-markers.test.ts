/*
 * Checks, with a plain object as the runtime, which marker changes reach a listener.
 */
import { expect, test, vi } from 'vitest';
import { setContactMarker, subscribeContactMarkers } from './contact-markers';

test('listeners hear of a changed marker, not of its first value, and only while they listen', () => {
  const runtime = {};
  const listener = vi.fn();
  const set = (value: string) => setContactMarker(runtime, 'anna', 'contact:boris', value);
  // The account has no entry yet, so this value is dropped and 'first' becomes the one to compare
  // with.
  set('before anybody listens');
  const unsubscribe = subscribeContactMarkers(runtime, 'anna', listener);
  set('first');
  set('first');
  expect(listener).not.toHaveBeenCalled();
  set('second');
  setContactMarker(runtime, 'clara', 'contact:boris', 'third');
  expect(listener).toHaveBeenCalledTimes(1);
  unsubscribe();
  set('third');
  expect(listener).toHaveBeenCalledTimes(1);
});

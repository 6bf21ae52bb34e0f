/*
 * Checks with fake timers that the preview waits for 180 ms without a change, and that switching
 * the setting withdraws it until another pause has passed.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCodeRecognitionEnabled } from '../../core/code-recognition-setting';
import { useComposerLinkPreview } from './composer-link-preview';

beforeEach(() => localStorage.clear());
// Runs after a failed test as well, so fake timers don't leak into the next one.
afterEach(() => vi.useRealTimers());

test('the composer preview follows a pause in typing and the setting', () => {
  vi.useFakeTimers();
  const { result, rerender } = renderHook(({ text }) => useComposerLinkPreview(text, 'markdown'), {
    initialProps: { text: 'const a = 1;' },
  });
  const pause = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));
  pause(179);
  expect(result.current).toBeNull();
  rerender({ text: 'const a = "https://a.test";' });
  // 358 ms in total, but only 179 since the last text.
  pause(179);
  expect(result.current).toBeNull();
  pause(1);
  expect(result.current?.url).toBe('https://a.test');
  act(() => setCodeRecognitionEnabled(true));
  expect(result.current).toBeNull();
  pause(180);
  expect(result.current).toMatchObject({
    url: null,
    text: '```javascript\nconst a = "https://a.test";\n```',
  });
});

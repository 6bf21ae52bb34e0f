/*
 * Swaps the scroll target right after the first render and checks that only the newer target is
 * reported as scrolled to.
 */
import { render } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { MessageScrollerContext } from '../../messages/message-scroller-context';
import { ScrollToLatest } from './scroll-to-latest';

test('a change of the target before the next frame cancels its second scroll', async () => {
  const scrollToEnd = vi.fn();
  const onScrolled = vi.fn();
  const list = (targetId: string | null) => (
    <MessageScrollerContext value={{ scrollToEnd, scrollToMessage: () => false, holdInPlace: () => {} }}>
      <ScrollToLatest targetId={targetId} onScrolled={onScrolled} />
    </MessageScrollerContext>
  );
  const { rerender } = render(list('a'));
  rerender(list('b'));
  await vi.waitFor(() => expect(onScrolled).toHaveBeenCalled());
  expect(onScrolled.mock.calls).toEqual([['b']]);
  // Two scrolls for each target would make four; the second one for 'a' is cancelled, which leaves
  // one plus two.
  expect(scrollToEnd).toHaveBeenCalledTimes(3);
});

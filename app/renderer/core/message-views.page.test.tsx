/*
 * Renders small message and chat list components and checks what the user sees or sets off.
 * Mentions are tested through a window event, badges through their text and label, and scrolling
 * through mocks that count calls. Each test's elements are unmounted before the next, so queries
 * on the whole screen find only their own.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { MessageScrollerContext } from '../messages/message-scroller-context';
import { BootstrapLoader, UnreadCountBadge } from './chat-list-utilities';
import { MentionText } from './message-text';
import { ScrollToLatest } from './scroll-to-latest';

afterEach(cleanup);

test('a channel chip opens its channel, a user chip only names', () => {
  const opened = vi.fn();
  window.addEventListener('nadri:open-community-channel', opened);
  const mentions = [
    { type: 'user' as const, userId: 'u', start: 0, length: 5, displayText: '@anna' },
    { type: 'channel' as const, channelId: 'c', start: 6, length: 6, displayText: '#общий' },
  ];
  render(<MentionText text="@anna #общий" mentions={mentions} displayNames={new Map([['u', 'Анна']])} />);
  // The name comes from `displayNames`, not from the mention's own `displayText`.
  expect(screen.getByText('@Анна')).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: '#общий' }));
  expect(opened.mock.calls.map(([event]) => event.detail)).toEqual([{ channelId: 'c' }]);
});

test('badges tell the whole number', () => {
  const { container, rerender } = render(<UnreadCountBadge count={0} />);
  expect(container.innerHTML).toBe('');
  rerender(<UnreadCountBadge count={250} />);
  // The visible text stops at '99+', while the label still carries 250.
  expect(screen.getByLabelText('Непрочитанных сообщений: 250').textContent).toBe('99+');
  rerender(<BootstrapLoader />);
  expect(screen.getByRole('img', { name: 'Nadri запускается' })).toBeDefined();
});

test('a change of the target before the next frame cancels its second scroll', async () => {
  const scrollToEnd = vi.fn();
  const onScrolled = vi.fn();
  const list = (targetId: string | null) => (
    <MessageScrollerContext value={{ scrollToEnd }}>
      <ScrollToLatest targetId={targetId} onScrolled={onScrolled} />
    </MessageScrollerContext>
  );
  const { rerender } = render(list('a'));
  rerender(list('b'));
  await vi.waitFor(() => expect(onScrolled).toHaveBeenCalled());
  expect(onScrolled.mock.calls).toEqual([['b']]);
  // One scroll for 'a' and two for 'b'; a fourth would mean that the second scroll for 'a' had
  // still run.
  expect(scrollToEnd).toHaveBeenCalledTimes(3);
});

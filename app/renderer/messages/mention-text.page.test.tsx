/*
 * Checks that MentionText shows a user's current name instead of the written one, and that a click
 * on a channel chip sends a window event with the channel's id.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { MentionText } from './mention-text';

afterEach(cleanup);

test('a channel chip opens its channel, a user chip only names', () => {
  const opened = vi.fn();
  window.addEventListener('nadri:open-community-channel', opened, { once: true });
  const mentions = [
    { type: 'user' as const, userId: 'u', start: 0, length: 5, displayText: '@anna' },
    { type: 'channel' as const, channelId: 'c', start: 6, length: 6, displayText: '#общий' },
  ];
  render(<MentionText text="@anna #общий" mentions={mentions} displayNames={new Map([['u', 'Анна']])} />);
  expect(screen.getByText('@Анна')).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: '#общий' }));
  expect(opened.mock.calls.map(([event]) => event.detail)).toEqual([{ channelId: 'c' }]);
});

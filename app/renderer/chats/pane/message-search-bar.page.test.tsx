/*
 * Drives the search bar through its visible controls, with a mocked search function or a list of
 * local messages, and reads the counter text to learn where the user stands. The helpers submit
 * and next stand for typing a query and pressing the down arrow. Because answers arrive in
 * promises, the tests wait for the counter before the next step; stepping earlier would find no
 * results yet.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { aMessage } from '../../messages/testing/message-view';
import { MessageSearchBar } from './message-search-bar';

afterEach(cleanup);

const result = (messageId: string) => ({
  messageId,
  fragment: `Нашлось ${messageId}`,
  author: { id: 'anna', displayName: 'Анна' },
  createdAt: '2026-03-01T10:00:00.000Z',
});

/**
 * Fires submit on the form itself, so the handler also runs for blank text, for which the button
 * is disabled.
 */
function submit(text: string) {
  fireEvent.change(screen.getByRole('searchbox'), { target: { value: text } });
  fireEvent.submit(screen.getByRole('searchbox').closest('form')!);
}

const next = () => fireEvent.click(screen.getByRole('button', { name: 'Следующий результат' }));

test('stepping past the last result loads more, and stops at the end', async () => {
  const search = vi
    .fn()
    .mockResolvedValueOnce({ results: [result('a')], hasMore: true, nextCursor: 'next' })
    .mockResolvedValueOnce({ results: [result('b')], hasMore: false });
  const onSelect = vi.fn(async () => true);
  render(<MessageSearchBar search={search} localMessages={null} onSelect={onSelect} onClose={() => {}} />);
  submit('  ');
  expect(search).not.toHaveBeenCalled();
  submit(' лодка ');
  await screen.findByText('Найдено: 1+');
  next();
  await screen.findByText('1 из 1+');
  // The chosen result is the last of one, but hasMore is true, so this step asks again with the
  // cursor and chooses 'b', at position 2.
  next();
  await screen.findByText('2 из 2');
  expect(search.mock.calls).toEqual([
    ['лодка', undefined],
    ['лодка', 'next'],
  ]);
  expect(onSelect.mock.calls).toEqual([['a'], ['b']]);
  expect(screen.getByRole('button', { name: 'Следующий результат' })).toHaveProperty('disabled', true);
  screen.getByRole('button', { name: 'Показать список' }).click();
  const entry = await screen.findByRole('button', { name: /Нашлось a/ });
  // Choosing hides the list and with it the focused entry, so focus would fall to the body; the
  // bar has to bring it back to the field.
  entry.focus();
  entry.click();
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('searchbox')));
});

test('a protected chat is searched here, and what arrives later joins the results', async () => {
  const search = vi.fn();
  const message = (id: string, createdAt: string) => ({ ...aMessage({ id, createdAt }), text: 'Лодка' });
  const bar = (messages: ReturnType<typeof message>[]) => (
    <MessageSearchBar
      search={search}
      localMessages={messages}
      onSelect={async () => true}
      onClose={() => {}}
    />
  );
  const first = message('a', '2026-03-01T10:00:00.000Z');
  const { rerender } = render(bar([first]));
  submit('лодка');
  await screen.findByText('Найдено: 1');
  next();
  await screen.findByText('1 из 1');
  // The newer message lands ahead of the chosen one. The choice is kept by id, so 'a' moves from 1
  // of 1 to 2 of 2 without a new search.
  rerender(bar([first, message('b', '2026-03-02T10:00:00.000Z')]));
  expect(screen.getByText('2 из 2')).toBeDefined();
  expect(search).not.toHaveBeenCalled();
});

test('a failed search says so and keeps the results', async () => {
  const search = vi
    .fn()
    .mockResolvedValueOnce({ results: [result('a')], hasMore: false })
    .mockRejectedValueOnce(new TypeError('Failed to fetch'));
  render(
    <MessageSearchBar search={search} localMessages={null} onSelect={async () => true} onClose={() => {}} />,
  );
  submit('лодка');
  await screen.findByText('Найдено: 1');
  submit('весло');
  // The rejected answer sets the failure but never replaces the stored results, so the entry of
  // the first query is still listed.
  await waitFor(() => expect(screen.getByRole('status').dataset['failed']).toBe('true'));
  expect(screen.getByText('Нашлось a')).toBeDefined();
});

test('of thousands of results only the first are drawn at once, and further ones while the user scrolls', async () => {
  const messages = Array.from({ length: 3_000 }, (_, index) => ({
    ...aMessage({ id: `${index}`, createdAt: new Date(index).toISOString() }),
    text: 'да',
  }));
  const done = async () => true;
  render(<MessageSearchBar search={vi.fn()} localMessages={messages} onSelect={done} onClose={done} />);
  submit('да');
  await screen.findByText('Найдено: 3000');
  const list = screen.getByRole('list');
  const before = list.children.length;
  expect(before).toBeLessThan(500);
  // The sizes are set by hand so that the scroll counts as near the end: 1000 - 0 is less than 2 *
  // 600.
  Object.defineProperties(list, { scrollHeight: { value: 1_000 }, clientHeight: { value: 600 } });
  fireEvent.scroll(list);
  expect(list.children.length).toBeGreaterThan(before);
});

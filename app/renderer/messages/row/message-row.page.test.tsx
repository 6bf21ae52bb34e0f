/*
 * Renders whole message rows in a DOM and checks what a user would see or set off: placeholders,
 * delivery marks, very long texts, quotes, names, swipes and selection. `show` builds a message
 * and the conversation around it, renders the row and returns the mocked actions and media along
 * with the queries. Some tests replace timers, globals or the console, and several render more
 * than once and clean up between the rounds themselves.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import { aMessage, aMessageView } from '../testing/message-view';
import { MessageRow } from './message-row';

// Clearing empties the recorded calls but leaves spies installed, so a count such as
// `toHaveBeenCalledOnce` covers one test only.
afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

/**
 * `changes` alter the message, `row` the props of the row and `surroundings` the conversation. The
 * message has the id "m" unless `changes` name another, which the selection test relies on.
 */
function show(
  changes: Partial<Message>,
  row: Partial<Parameters<typeof MessageRow>[0]> = {},
  surroundings: Parameters<typeof aMessageView>[0] = {},
) {
  const view = aMessageView(surroundings);
  const message = aMessage({ id: 'm', ...changes });
  return {
    ...view,
    message,
    ...render(<MessageRow message={message} {...row} />, { wrapper: view.Surroundings }),
  };
}

/**
 * The usual entry of a message still on the device; tests spread it and change one or two fields.
 */
const outbox = { id: 'o', state: 'waiting', error: '', durable: true } as const;

// The first case has two reasons for a placeholder, and deletion wins over the failed status.
test.each<[Partial<Message>, string]>([
  [{ isDeleted: true, status: 'error', text: null }, 'Сообщение удалено'],
  [{ status: 'sending', text: 'Привет' }, 'Отправляется...'],
  [{ status: 'error' }, 'Ошибка отправки'],
])('%j stands as a placeholder', (changes, text) => {
  show({ senderId: 'me', ...changes });
  expect(screen.getByText(text)).toBeDefined();
  expect(screen.queryByText('Привет')).toBeNull();
});

// The third case has both an accepted entry and the status `sent`, and the entry decides the
// label.
test.each<[Partial<Message>, string | null]>([
  [{ outbox }, 'Ожидает отправки'],
  [{ outbox: { ...outbox, durable: false } }, 'Сохраняется на устройстве'],
  [{ outbox: { ...outbox, state: 'accepted' }, status: 'sent' }, 'Принято сервером'],
  [{ status: 'delivered' }, 'Доставлено'],
  [{ status: 'read' }, 'Прочитано'],
  [{ status: 'read', senderId: 'anna' }, null],
])('%j has the mark of its delivery state', (changes, label) => {
  show({ senderId: 'me', ...changes });
  // The last case is a message by somebody else: the only image is then the sender's avatar,
  // labelled with the name, and no delivery mark joins it.
  expect(screen.queryAllByRole('img').map((mark) => mark.getAttribute('aria-label'))).toEqual(
    label ? [label] : ['Анна Орлова'],
  );
});

test('a message that its user has stopped promises no other try', () => {
  show({ senderId: 'me', outbox: { ...outbox, state: 'error', failureCode: 'SEND_STOPPED' } });
  // Patterns are used because the notice says more than these words.
  expect(screen.getByText(/Отправка остановлена/)).toBeDefined();
  expect(screen.queryByText(/Nadri повторит отправку/)).toBeNull();
});

test('a message that cannot be drawn shows its text and spares the others; once changed it is drawn again', () => {
  // React reports the caught error to the console, which would only clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { Surroundings } = aMessageView();
  // An object cannot be rendered as text, so drawing this quote throws. The cast gets it past the
  // type check.
  const foreign = { replyQuote: { id: 'q', senderId: 'x', text: {}, isDeleted: false } } as never;
  const rows = (broken: Partial<Message>) => (
    <Surroundings>
      <MessageRow message={aMessage({ id: 'a', text: 'Первое', ...broken })} />
      <MessageRow message={aMessage({ id: 'b', text: 'Второе' })} />
    </Surroundings>
  );
  const { rerender } = render(rows(foreign));
  // The fallback puts the bare text in a paragraph, which tells it from a properly drawn message.
  expect(screen.getByText('Первое').tagName).toBe('P');
  expect(screen.getByText('Второе')).toBeDefined();
  // Same ids with sound content: the row has to leave its fallback without being mounted anew. Two
  // sender names prove that both bubbles are drawn.
  rerender(rows({}));
  expect(screen.getAllByText('Анна Орлова')).toHaveLength(2);
});

test('a message of today is one of yesterday after midnight, in a window that stays open', async () => {
  // The dates are built in local time, so the labels read 18:40 in whatever time zone the test
  // runs.
  vi.useFakeTimers({ now: new Date(2026, 4, 5, 18, 45) });
  show({ createdAt: new Date(2026, 4, 5, 18, 40).toISOString() });
  expect(screen.getByText('Сегодня 18:40')).toBeDefined();
  vi.setSystemTime(new Date(2026, 4, 6, 9, 10));
  // Moving the clock alone runs no timers. Advancing by a minute lets the row notice the new day,
  // and `act` applies the update before the next check.
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(screen.getByText('Вчера 18:40')).toBeDefined();
  vi.useRealTimers();
});

test.each([
  ['the same letter', 'А'.repeat(99_000)],
  ['accents on one letter', `a${'\u0301'.repeat(99_000)}`],
  ['words', 'раз два три '.repeat(8_000).trim()],
])('a text of nothing but %s is drawn in pieces: as one it would freeze the window', (_, text) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Each kind takes another way through the row: plain text, markdown, a code block and the
  // fallback for a message that fails to draw.
  const kinds: [string, Partial<Message>][] = [
    ['plain', { text }],
    ['markdown', { text, contentFormat: 'markdown' }],
    ['code', { text: `\`\`\`\n${text}\n\`\`\``, contentFormat: 'markdown' }],
    ['a message that cannot be drawn', { text, replyQuote: { id: 'q', text: {} } as never }],
  ];
  for (const [kind, changes] of kinds) {
    const { container } = show(changes);
    const pieces: string[] = [];
    // Walks the text nodes, since the length of a single node is what matters. Joined, they must
    // still contain the whole text, so nothing may be cut off: 99,000 characters need at least 50
    // pieces of up to 2,000.
    const nodes = document.createTreeWalker(container, NodeFilter.SHOW_TEXT);
    while (nodes.nextNode()) pieces.push(nodes.currentNode.nodeValue ?? '');
    expect(pieces.join(''), kind).toContain(text);
    expect(Math.max(...pieces.map(({ length }) => length)), kind).toBeLessThanOrEqual(2_000);
    // The rounds share one test, so `afterEach` would come too late to remove the previous row.
    cleanup();
  }
});

test.each(['plain', 'markdown'] as const)(
  'a %s text that changes its direction at each letter is ordered line by line',
  (contentFormat) => {
    // Alternates a left-to-right and a right-to-left letter, 98,000 characters in all. Browsers
    // order mixed directions paragraph by paragraph, so this test measures paragraphs and not text
    // nodes: at least 49 of them.
    const text = 'aש'.repeat(49_000);
    const { container } = show({ text, contentFormat });
    const lines = [...container.querySelectorAll('p')].map(({ textContent }) => textContent);
    expect(lines.join('')).toBe(text);
    expect(Math.max(...lines.map(({ length }) => length))).toBeLessThanOrEqual(2_000);
  },
);

test('showing a message sends no request to the addresses in it', () => {
  const fetch = vi.spyOn(globalThis, 'fetch');
  const spy = 'https://elsewhere.example/spy.png';
  const image = { originalName: 'x.png', mimeType: 'image/png', url: spy } as const;
  // The same address comes as a markdown image, as raw HTML, as a bare link and as the picture of
  // a quote.
  const { container, media } = show({
    text: `![](${spy}) <img src="${spy}"> ${spy}`,
    contentFormat: 'markdown',
    replyQuote: {
      id: 'q',
      senderId: 'x',
      text: null,
      isDeleted: false,
      attachment: { id: 'f', type: 'image', ...image },
    },
  });
  expect(fetch).not.toHaveBeenCalled();
  // Pictures of the service are loaded through `hold`, so it must stay unused as well. The last
  // check covers elements that would make the browser load something without any call to `fetch`.
  expect(media.blobs.hold).not.toHaveBeenCalled();
  expect(container.querySelector('img, iframe, video, audio, source, link')).toBeNull();
});

test('a quoted picture of the service is shown', () => {
  // The counterpart of the test above: a relative address belongs to the service, so the picture
  // is requested, and once only.
  const image = { originalName: 'x.png', mimeType: 'image/png', url: '/attachments/f' } as const;
  const attachment = { id: 'f', type: 'image', ...image } as const;
  const { media } = show({
    replyQuote: { id: 'q', senderId: 'x', text: null, isDeleted: false, attachment },
  });
  expect(media.blobs.hold).toHaveBeenCalledOnce();
});

test.each(['http://[', '//', 'https://'])('a quoted picture at "%s" costs nobody the message', (url) => {
  const attachment = { id: 'f', type: 'image', originalName: 'x.png', mimeType: 'image/png', url } as const;
  const { media } = show({
    replyQuote: { id: 'q', senderId: 'x', text: null, isDeleted: false, attachment },
  });
  expect(screen.getByText('Анна Орлова')).toBeDefined();
  expect(media.blobs.hold).not.toHaveBeenCalled();
});

test('the names of a protected group are those of its members, whatever a quote calls them', () => {
  const displayNames = new Map([
    ['boris', 'Борис'],
    ['vera', 'Вера'],
  ]);
  const quote = { id: 'q', text: 'Цитата', isDeleted: false };
  // The quote gives Vera's id with a name that resembles Boris. The id has to decide.
  const forged = { ...quote, senderId: 'vera', senderDisplayName: 'Борис Начальник' };
  const message = { senderId: 'boris', senderDisplayName: undefined };
  show({ ...message, replyQuote: forged }, {}, { displayNames });
  // The pattern would also match the forged name, so the exact pair shows that it appears nowhere.
  expect(screen.getAllByText(/^(?:Борис|Вера)/).map((name) => name.textContent)).toEqual(['Борис', 'Вера']);
  const toQuote = { name: 'Перейти к исходному сообщению', description: /Вера.*Цитата/ };
  expect(screen.getByRole('button', toQuote)).toBeDefined();
  cleanup();
  // Somebody who has left: nobody else knows a name.
  show(
    { ...message, replyQuote: { ...forged, senderId: 'gleb', senderDisplayName: 'Глеб' } },
    {},
    { displayNames },
  );
  // Gleb's id is not among the known names, so the name written in the quote is the last resort.
  expect(screen.getByText('Глеб')).toBeDefined();
});

test.each([false, true])('a swipe starts a reply unless messages are being selected: %s', (isSelecting) => {
  // Answers yes to every media query, so the row behaves as on a device that meets them all.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  const { actions } = show({}, { isSelecting });
  // One touch that moves 60 pixels to the left, from 300 to 240, at a constant height, so that it
  // counts as a horizontal swipe.
  const finger = (clientX: number) => ({ pointerId: 1, pointerType: 'touch', clientX, clientY: 100 });
  const text = screen.getByText('Привет');
  fireEvent.pointerDown(text, finger(300));
  fireEvent.pointerMove(text, finger(240));
  fireEvent.pointerUp(text, finger(240));
  expect(actions.reply).toHaveBeenCalledTimes(isSelecting ? 0 : 1);
  vi.unstubAllGlobals();
});

test('while selecting, a click on the text selects and one on a control does not', () => {
  const { actions } = show(
    { reactions: [{ emoji: '🔥', count: 1, me: false, users: [] }] },
    { isSelecting: true },
  );
  // The reactions lie inside the row, so this click passes through the selecting area and must
  // still be ignored there.
  fireEvent.click(screen.getByRole('button', { name: /Показать участников/ }));
  expect(actions.toggleSelection).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText('Привет'));
  const box = screen.getByRole('checkbox', { name: 'Выделить сообщение' });
  // All have the same name.
  expect(box.getAttribute('aria-description')).toContain('Привет');
  fireEvent.click(box);
  // One call from the text and one from the checkbox: a click on the box must not be counted a
  // second time by the row around it.
  expect(actions.toggleSelection.mock.calls).toEqual([['m'], ['m']]);
});

test('a message that is still being sent cannot be selected', () => {
  // The outbox entry alone makes `isSettled` false for this message, whatever its status.
  show({ senderId: 'me', outbox }, { isSelecting: true });
  expect(screen.queryByRole('checkbox')).toBeNull();
});

/*
 * Renders the link card with fake services and checks what it shows and, above all, whom it asks.
 * `show` builds the surroundings and returns the mocks, so that a test can count requests after
 * the drawing. Plain chats go through the shared cache, protected ones through the snapshot or the
 * local fetch, and meetings through the global `fetch`. Since the cache outlives a rendering, two
 * calls of `show` within a test act like scrolling a message away and back.
 */
import { ApiError, type LinkPreview } from '@nadri/api-client';
import { MEETINGS_WEB_ORIGIN } from '@nadri/shared/configuration';
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ComponentProps } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { clearLinkPreviewCache } from './link-preview-cache';
import { LinkPreviewContext } from './link-preview-services';
import { MessageLinkPreview } from './message-link-preview';

/**
 * In this module the name hides the global `URL` class.
 */
const URL = 'https://www.bank.example/a';
const preview: LinkPreview = { url: URL, domain: 'bank.example', title: 'Банк' };

/**
 * Passing undefined as `answer` selects the default, which lets a test replace only
 * `getLinkPreview`.
 */
function show(
  changes: Partial<ComponentProps<typeof MessageLinkPreview>>,
  answer = preview,
  getLinkPreview = vi.fn(async () => answer),
) {
  const services = {
    getLinkPreview,
    fetchLocalPreview: vi.fn(async () => null as LinkPreview | null),
    openLink: vi.fn(),
  };
  const openMeeting = vi.fn();
  const props = {
    text: `Смотри: ${URL}`,
    contentFormat: 'plain',
    protectedContent: false,
    ...changes,
  } as const;
  const view = render(
    <PageActionsContext value={{ openMeeting } as unknown as PageActions}>
      <LinkPreviewContext value={services}>
        <MessageLinkPreview {...props} />
      </LinkPreviewContext>
    </PageActionsContext>,
  );
  return { ...services, openMeeting, ...view };
}

// All tests but the meeting one and the forged card use the same address, so a preview or failure
// left in the cache could answer for the next test.
afterEach(() => {
  cleanup();
  clearLinkPreviewCache();
});

test('a card of a plain chat is requested once and opens the link', async () => {
  const { openLink, unmount } = show({});
  await userEvent.click(await screen.findByRole('button', { name: 'Открыть ссылку Банк' }));
  expect(openLink).toHaveBeenCalledWith(URL);
  unmount();
  const { getLinkPreview } = show({});
  // Read without waiting: the second card must have the cached preview at its first drawing.
  expect(screen.getByText('Банк')).toBeTruthy();
  expect(getLinkPreview).not.toHaveBeenCalled();
});

// An ApiError is remembered for five minutes, so the second card asks nothing and the count stays
// 1. A TypeError is not remembered, and the count rises to 2.
test.each([
  ['could not be made is not asked for at each scroll', new ApiError('No preview', 404), 1],
  ['was asked for without a connection is asked for again', new TypeError('Failed to fetch'), 2],
])('a card that %s', async (_, error, requests) => {
  // Both cards share this mock, so its count covers the two of them.
  const failure = vi.fn(async () => Promise.reject(error));
  const first = show({}, undefined, failure);
  await vi.waitFor(() => expect(first.container.textContent).toBe(''));
  // The text is empty during loading as well, so the line above proves little. Only when the
  // placeholder is gone has the failure been handled, and a second card may be drawn.
  await vi.waitFor(() => expect(first.container.querySelector('[aria-hidden]')).toBeNull());
  first.unmount();
  show({}, undefined, failure);
  expect(failure).toHaveBeenCalledTimes(requests);
});

test('a protected message shows only what it brought, and only for its own link', () => {
  // The snapshot is for the bank but the text links elsewhere, so it is ignored and, outside the
  // composer, nothing is fetched instead.
  const forged = show({
    protectedContent: true,
    text: 'https://thief.example/',
    snapshot: preview,
  });
  expect(forged.container.textContent).toBe('');
  cleanup();
  const honest = show({ protectedContent: true, snapshot: { ...preview, domain: 'other.example' } });
  expect(honest.container.textContent).toContain('bank.example');
  expect(honest.container.textContent).not.toContain('other.example');
  for (const { getLinkPreview, fetchLocalPreview } of [forged, honest]) {
    expect(getLinkPreview).not.toHaveBeenCalled();
    expect(fetchLocalPreview).not.toHaveBeenCalled();
  }
});

test('in a protected chat the service is asked about a meeting only when the reader clicks', async () => {
  // Each call builds a new Response, since a body can be read only once. The status `open` is what
  // brings up the button clicked last.
  const ask = vi.fn(async () => Response.json({ title: 'Планёрка', description: 'В 12:00', status: 'open' }));
  vi.stubGlobal('fetch', ask);
  const meeting = 'a'.repeat(32);
  const { openMeeting } = show({
    protectedContent: true,
    text: `${MEETINGS_WEB_ORIGIN}/m/${meeting}`,
  });
  expect(ask).not.toHaveBeenCalled();
  await userEvent.click(screen.getByRole('button', { name: 'Показать приглашение' }));
  await screen.findByText('Планёрка');
  await userEvent.click(screen.getByRole('button', { name: 'Открыть встречу' }));
  expect(openMeeting).toHaveBeenCalledWith(meeting);
  vi.unstubAllGlobals();
});

test('while writing, the card is made on this device and can be taken away', async () => {
  const onDismiss = vi.fn();
  const { getLinkPreview } = show({ protectedContent: true, onDismiss });
  // The local fetch answers null here, and in the composer that leaves the bare domain as the
  // card.
  await screen.findByText('bank.example');
  await userEvent.click(screen.getByRole('button', { name: 'Убрать предпросмотр ссылки' }));
  expect(onDismiss).toHaveBeenCalledWith(URL);
  expect(getLinkPreview).not.toHaveBeenCalled();
});

/*
 * Draws whole messages and checks what a reader gets: mentions, code to copy, links and profile
 * cards. The clipboard, the opening of links and the profile client are replaced by functions
 * passed in, so a test decides when they fail or finish. Profiles outlive a single drawing, which
 * the test of the cards relies on when it clears the page and draws again.
 */
import type { Mention, PublicProfile } from '@nadri/api-client';
import { PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { MessageWithProfileCards } from '../profile-link-card';
import { MessageMarkdown } from './message-markdown';

afterEach(cleanup);
const copy = async () => undefined;

test('mentions are chips in text and their own letters in code and addresses', async () => {
  const text = '**@an_na** `@an_na` https://x.ru/@an_na\n\n```@an_na\n@an_na\n```';
  // Marks all five places, also those in code and in the address, where the mention must have no
  // effect.
  const mentions: Mention[] = [...text.matchAll(/@an_na/g)].map(({ index }) => ({
    type: 'user',
    start: index,
    length: 6,
  }));
  const copied = vi.fn(copy);
  const { container } = render(
    <MessageMarkdown
      text={text}
      mentions={mentions}
      copy={copied}
      renderMention={(raw, mention) => <mark>{`${raw}:${mention.start}:${mention.length}`}</mark>}
    />,
  );
  // In the whole text this mention starts at 2, after the asterisks; the callback gets 0, counted
  // from the piece it is given.
  expect(container.querySelector('strong > mark')?.textContent).toBe('@an_na:0:6');
  expect(container.querySelector('p code')?.textContent).toBe('@an_na');
  expect(screen.getByRole('link').getAttribute('href')).toBe('https://x.ru/@an_na');
  // The word right after the fence is the language, so only the second line is code.
  expect(container.querySelector('pre')?.textContent).toBe('@an_na');
  fireEvent.click(screen.getByRole('button', { name: 'Копировать' }));
  await screen.findByText('Скопировано');
  expect(copied).toHaveBeenCalledWith('@an_na');
});

test('a failed copy is reported, and so is a later one that succeeds', async () => {
  // Only the first call fails; later ones use `copy` again.
  const unsteady = vi.fn(copy).mockRejectedValueOnce(new Error('no clipboard'));
  render(<MessageMarkdown text={'```\na\n```'} copy={unsteady} />);
  fireEvent.click(screen.getByRole('button'));
  fireEvent.click(await screen.findByText('Не удалось скопировать'));
  await screen.findByText('Скопировано');
});

test('links open outside with every mouse button, and a refusal is reported', async () => {
  const openLink = vi.fn(async (url: string) => {
    if (url.startsWith('mailto:')) throw new Error('refused');
  });
  render(
    <MessageMarkdown
      text={'[one **word**](https://x.ru) [bad](javascript:alert) a@x.ru [https://bank.ru](https://evil.ru)'}
      copy={copy}
      openLink={openLink}
    />,
  );
  // Three links out of four: the `javascript:` one is drawn as plain text.
  const [first, mail, forged] = screen.getAllByRole('link');
  expect(first?.textContent).toBe('one word');
  expect(forged?.title).toBe('https://evil.ru');
  // `fireEvent` returns false when a handler prevented the default, so here the browser doesn't
  // open the link itself.
  expect(fireEvent.click(first!)).toBe(false);
  expect(fireEvent(first!, new MouseEvent('auxclick', { button: 1, bubbles: true, cancelable: true }))).toBe(
    false,
  );
  // The right button keeps its default, the context menu, and adds no call to `openLink`.
  expect(fireEvent(first!, new MouseEvent('auxclick', { button: 2, bubbles: true, cancelable: true }))).toBe(
    true,
  );
  expect(openLink.mock.calls).toEqual([['https://x.ru'], ['https://x.ru']]);
  fireEvent.click(mail!);
  expect((await screen.findByRole('alert')).textContent).toContain('нельзя открыть');
});

test('profile cards are loaded once for all messages, and ignore a second click', async () => {
  const getByUsername = vi.fn(
    async (username: string) =>
      ({ id: 'u', username, displayName: 'Анна', avatarUrl: null }) as PublicProfile,
  );
  // Holds the resolver of the pending write, so that the second click comes while the first is
  // still running.
  let finish = () => {};
  const onWrite = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  // Three links but two users, as `anna` and `Anna` count as the same.
  const text = ['anna', 'Anna', 'boris'].map((name) => `${PUBLIC_WEB_ORIGIN}/u/${name}`).join(' ');
  const client = { baseUrl: '', getByUsername };
  const draw = () =>
    render(<MessageMarkdown text={text} copy={copy} profileClient={client} onProfileWrite={onWrite} />);
  draw();
  const [button] = await screen.findAllByRole('button', { name: 'Начать чат с пользователем Анна' });
  fireEvent.click(button!);
  fireEvent.click(button!);
  expect(onWrite.mock.calls).toEqual([['anna']]);
  finish();
  await waitFor(() => expect((button as HTMLButtonElement).disabled).toBe(false));
  cleanup();
  draw();
  // Read without waiting: the second drawing has its profiles at once. The two calls are those for
  // `anna` and `boris` from the first.
  expect(screen.getAllByText('Анна')).toHaveLength(2);
  expect(getByUsername).toHaveBeenCalledTimes(2);
});

test('in a plain text a card takes the place of its link, and mentions keep their words', async () => {
  const text = `а @b ${PUBLIC_WEB_ORIGIN}/u/anna  в @г`;
  const client = {
    baseUrl: '',
    getByUsername: async () => Promise.reject(new Error('not found')),
  };
  // The starts count from the beginning of the whole text, on both sides of the link.
  const mentions: Mention[] = [...text.matchAll(/@[bг]/g)].map(({ index }) => ({
    type: 'user',
    start: index,
    length: 2,
  }));
  const { container } = render(
    <MessageWithProfileCards
      text={text}
      mentions={mentions}
      client={client}
      onWrite={copy}
      renderText={(part, own = []) => `[${part}:${own.map(({ start }) => part.slice(start, start + 2))}]`}
    />,
  );
  await screen.findByText('Профиль недоступен');
  // The spaces next to the link are gone, and a profile that failed to load still has a card.
  expect(container.textContent).toBe('[а @b:@b]Профиль недоступен[в @г:@г]');
});

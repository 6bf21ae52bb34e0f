import { MEETINGS_WEB_ORIGIN } from '@nadri/shared/configuration';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { AccountMedia } from '../../messages/account-media';
import { type Chats, ChatsContext } from '../chats';
import { ChatMaterialsDialog } from './chat-materials-dialog';

afterEach(cleanup);

test('the links of a chat open as in its messages: a meeting here, where its organizer can lead it', async () => {
  // The dialog asks for the compact layout while it renders; the answer no leaves its back gesture
  // off.
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  Element.prototype.scrollIntoView = () => {};
  const openMeeting = vi.fn();
  const openExternal = vi.fn(async () => {});
  // The meeting's code is 32 letters long, and openMeeting must get this code alone, not the
  // address.
  const links = [`${MEETINGS_WEB_ORIGIN}/m/${'a'.repeat(32)}`, 'https://maps.example/'].map((url) => ({
    id: url,
    messageId: url,
    url,
    domain: new URL(url).hostname,
    authorId: 'boris',
    authorDisplayName: 'Борис',
    createdAt: '2026-03-01T10:00:00.000Z',
  }));
  // The links are there from the start, but the dialog first shows photos, where links are
  // filtered out; the click on the tab sets the category through show().
  const state = createStore(() => ({ items: links }));
  const materials = {
    state,
    open: () => {},
    show: (category: string) => state.setState({ category } as object),
  };
  const chats = { materials: () => materials } as unknown as Chats;
  const media = {} as Parameters<typeof AccountMedia>[0]['services'];
  render(
    <AccountMedia services={media}>
      <SignedInContext value={{ platform: { openExternal } } as never}>
        <PageActionsContext value={{ openMeeting } as unknown as PageActions}>
          <ChatsContext value={chats}>
            <ChatMaterialsDialog
              open
              chatId="chat"
              chatTitle="Работа"
              names={new Map()}
              onOpenChange={() => {}}
              onJumpToMessage={() => {}}
            />
          </ChatsContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>,
  );
  fireEvent.click(screen.getByRole('tab', { name: 'Ссылки' }));
  const [meeting, map] = await screen.findAllByTitle('Открыть');
  fireEvent.click(meeting!);
  await vi.waitFor(() => expect(openMeeting.mock.calls).toEqual([['a'.repeat(32)]]));
  fireEvent.click(map!);
  // Just one call in all: the meeting before it was not opened outside.
  await vi.waitFor(() => expect(openExternal.mock.calls).toEqual([['https://maps.example/']]));
});

/*
 * Checks for five dialogs that opening one puts the focus in its first text field and that Escape
 * returns it to the button that opened it. Page supplies the contexts the dialogs read and mounts
 * the dialog under test only while it is open, so closing also unmounts it. Each case runs through
 * two rounds on the same page.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { type ReactNode, useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { CategoryDialog } from '../../communities/administration/category-dialog';
import { NewChannelDialog } from '../../communities/administration/channel-dialogs';
import { CreateCommunityDialog } from '../../communities/administration/create-community-dialog';
import { Communities } from '../../communities/communities';
import { CommunitiesContext } from '../../communities/communities-context';
import { ModerationDialog } from '../../communities/members/moderation-dialog';
import { quietPage } from '../../communities/testing/quiet-page';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { ReactionPickerDialog } from '../../messages/reaction-dialogs';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const community = { id: 'club', name: 'Клуб', ownerId: 'anna', categories: [], channels: [] } as never;
const boris = { userId: 'boris', displayName: 'Борис' } as never;
const communities = new Communities({ userId: 'anna', communitiesApi: {} as never, ...quietPage });

/**
 * The button before the opener is there to tell the two apart: a focus that merely fell on the
 * page's first button would fail the check.
 */
function Page({ dialog }: { dialog: (close: () => void) => ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <SignedInContext value={{ user: { id: 'anna' } } as never}>
      <PageActionsContext value={{} as never}>
        <CommunitiesContext value={communities}>
          <button type="button">Другое</button>
          <button type="button" onClick={() => setOpen(true)}>
            Открыть
          </button>
          {isOpen && dialog(() => setOpen(false))}
        </CommunitiesContext>
      </PageActionsContext>
    </SignedInContext>
  );
}

// Each row pairs a test name with a function that builds the dialog around the page's `close`.
it.each<[string, (close: () => void) => ReactNode]>([
  ['Создать сообщество', (close) => <CreateCommunityDialog onClose={close} />],
  [
    'Создать канал',
    (close) => (
      <NewChannelDialog
        community={community}
        dialog={{ kind: 'new-channel', type: 'text', categoryId: null }}
        onClose={close}
      />
    ),
  ],
  [
    'Создать категорию',
    (close) => <CategoryDialog community={community} dialog={{ kind: 'category' }} onClose={close} />,
  ],
  [
    'Передать владение',
    (close) => (
      <ModerationDialog
        community={community}
        moderation={{ action: 'transfer', member: boris }}
        onClose={close}
      />
    ),
  ],
  ['Выбрать реакцию', (close) => <ReactionPickerDialog open recent={[]} onSelect={close} onClose={close} />],
])('"%s" takes the focus to its first field, and gives it back', async (_, dialog) => {
  // The reaction picker gets an empty emoji catalog at once; `restoreAllMocks` puts the real
  // `load` back after each case.
  vi.spyOn(emojiCatalog, 'load').mockResolvedValue([]);
  render(<Page dialog={dialog} />);
  const opener = screen.getByRole('button', { name: 'Открыть' });
  for (const _ of ['the first time', 'again']) {
    // `fireEvent.click` dispatches the event without moving the focus as a real click may, so the
    // opener is focused by hand to be the place to return to.
    opener.focus();
    fireEvent.click(opener);
    const field = (await screen.findAllByRole('textbox'))[0]!;
    // The focus may move some time after the field appears, hence the waiting here and after
    // Escape.
    await waitFor(() => expect(document.activeElement).toBe(field));
    fireEvent.keyDown(field, { key: 'Escape' });
    await waitFor(() => expect(document.activeElement).toBe(opener));
  }
});

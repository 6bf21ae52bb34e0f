import type { CommunitiesClient, Community } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { quietPage } from '../testing/quiet-page';
import { type VoiceControls, VoiceControlsContext } from '../voice-controls';
import { CommunitySidebar } from './community-sidebar';

const community = (id: string) =>
  ({
    id,
    name: id,
    updatedAt: 'then',
    categories: [],
    channels: [],
    currentMember: { effectivePermissions: ['MANAGE_CHANNELS', 'MANAGE_COMMUNITY'] },
  }) as unknown as Community;

let finishSaving = () => {};
const saving = <Answer,>(answer: Answer) =>
  new Promise<Answer>((resolve) => {
    finishSaving = () => resolve(answer);
  });
const openChannel = vi.fn();

beforeEach(async () => {
  Element.prototype.scrollIntoView = () => {};
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const voiceControls = {
  state: createStore(() => ({ error: null, connection: null })),
} as unknown as VoiceControls;

async function openSidebar(): Promise<Communities> {
  const answers: Record<string, (id: string) => unknown> = {
    getCommunities: () => ({ communities: [community('club'), community('city')] }),
    getCommunity: (id) => ({ community: community(id) }),
    getPinnedChannels: () => ({ channelIds: [] }),
    getRoles: () => ({ roles: [] }),
    getNotificationSettings: () => ({ settings: { muted: false } }),
    createCategory: () => saving({}),
    createChannel: () => saving({ channel: { id: 'new' } }),
    updateCommunity: () => saving({}),
    createCommunity: () => saving({ community: { id: 'new' } }),
  };
  const communities = new Communities({
    userId: 'anna',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      get: (_, name: string) => async (id: string) => answers[name]?.(id),
    }),
    ...quietPage,
  });
  communities.start();
  render(
    <SignedInContext value={{ user: { id: 'anna' } } as never}>
      <PageActionsContext value={{ openChannel: openChannel as PageActions['openChannel'] } as PageActions}>
        <CommunitiesContext value={communities}>
          <VoiceControlsContext value={voiceControls}>
            <CommunitySidebar query="" />
          </VoiceControlsContext>
        </CommunitiesContext>
      </PageActionsContext>
    </SignedInContext>,
  );
  await screen.findByRole('button', { name: 'Создать категорию' });
  return communities;
}

/** Ends the request and waits until the page has dealt with that. */
const endSaving = async () => {
  await act(async () => finishSaving());
  await act(async () => new Promise((resolve) => setTimeout(resolve)));
};

const openCategoryDialog = async () => {
  fireEvent.click(screen.getByRole('button', { name: 'Создать категорию' }));
  return screen.findByRole('textbox');
};

it('keeps a newer dialog open when the request of an earlier one ends', async () => {
  await openSidebar();
  fireEvent.change(await openCategoryDialog(), { target: { value: 'Работа' } });
  fireEvent.submit(screen.getByRole('textbox').closest('form') as HTMLFormElement);
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Escape' });
  await vi.waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());

  fireEvent.change(await openCategoryDialog(), { target: { value: 'Отдых' } });
  await endSaving();
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('Отдых');
});

it('keeps what is typed while the settings of a community are being saved', async () => {
  await openSidebar();
  fireEvent.click(screen.getByRole('button', { name: 'Открыть настройки сообщества' }));
  const name = await screen.findByRole<HTMLInputElement>('textbox', { name: 'Название' });
  fireEvent.change(name, { target: { value: 'Поход' } });
  fireEvent.submit(name.closest('form') as HTMLFormElement);
  fireEvent.change(name, { target: { value: 'Поход в горы' } });
  await endSaving();
  expect(name.value).toBe('Поход в горы');
});

it('does not reopen a dialog with the community that it belonged to', async () => {
  const communities = await openSidebar();
  await openCategoryDialog();
  await act(async () => communities.open('city'));
  await act(async () => communities.open('club'));
  expect(screen.queryByRole('textbox')).toBeNull();
});

it.each([
  ['Создать канал', null],
  ['Создать сообщество или встречу', 'Создать своё сообщество'],
])('%s: opens what was made, unless the user has closed the dialog', async (button, item) => {
  await openSidebar();
  for (const isClosed of [true, false]) {
    openChannel.mockClear();
    fireEvent.click(screen.getByRole('button', { name: button }));
    if (item) fireEvent.click(await screen.findByRole('menuitem', { name: item }));
    const [field] = await screen.findAllByRole('textbox');
    fireEvent.change(field!, { target: { value: 'Поход' } });
    fireEvent.submit(field!.closest('form') as HTMLFormElement);
    if (isClosed) {
      fireEvent.click(screen.getByRole('button', { name: 'Закрыть' }));
      await vi.waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());
    }
    await endSaving();
    expect(openChannel).toHaveBeenCalledTimes(isClosed ? 0 : 1);
  }
});

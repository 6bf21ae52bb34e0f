/*
 * Runs an Invitation against mocked preview and accept requests and a fake navigation, then checks
 * the pending state and which chat was opened. The fake lookup and the tests share the counter
 * `moves`, so raising it plays a user who went elsewhere. Before each test the mocks are reset,
 * the counter returns to zero, and a fresh Invitation gets a preview that resolves to the group.
 */
import { ApiError, RequestTimeoutError } from '@nadri/api-client';
import { beforeEach, expect, it, vi } from 'vitest';
import { Invitation } from './invitation';

/**
 * Has to match the token pattern, also with a 2 appended, or `open` would stop before it asks the
 * service.
 */
const TOKEN = 'abcdefghijklmnopqrst';
const group = { kind: 'group', name: 'Клуб', description: null, avatar: null, memberCount: 3 };

let moves: number;
let invitation: Invitation;
const communitiesApi = { getInvitePreview: vi.fn(), acceptInvite: vi.fn() };
const navigation = {
  openChat: vi.fn(),
  openChannel: vi.fn(),
  showGroupInvitation: vi.fn(),
  beginLookup() {
    // A later lookup ends the earlier one: after two calls `moves` is 2, so the function that
    // holds 1 returns false.
    const move = ++moves;
    return () => move === moves;
  },
};
const pending = () => invitation.state.getState().pending;

beforeEach(() => {
  // This also drops the answers set by earlier tests, so the default preview has to be set after
  // it.
  vi.resetAllMocks();
  moves = 0;
  invitation = new Invitation({ communitiesApi, navigation });
  communitiesApi.getInvitePreview.mockResolvedValue({ invite: group });
});

it('shows the group first, and opens its chat once the user has joined', async () => {
  await invitation.open('too short');
  expect(communitiesApi.getInvitePreview).not.toHaveBeenCalled();
  expect(pending()?.error).toBe('Приглашение недоступно');
  await invitation.open(TOKEN);
  expect(navigation.showGroupInvitation).toHaveBeenLastCalledWith(true);

  // A 410 counts against the invitation itself, and the words "no uses left" select the text about
  // the limit. The loaded group stays, so accepting can be tried again.
  communitiesApi.acceptInvite.mockRejectedValueOnce(new ApiError('Invite has no uses left', 410));
  await invitation.accept();
  expect(pending()).toMatchObject({ invite: group, error: 'Лимит приглашения исчерпан', submitting: false });

  communitiesApi.acceptInvite.mockResolvedValue({ kind: 'group', chatId: 'club' });
  // The first call sets `submitting` before it waits, so the second returns without a request. The
  // two requests counted below are the refused one above and one from here.
  await Promise.all([invitation.accept(), invitation.accept()]);
  expect(communitiesApi.acceptInvite).toHaveBeenCalledTimes(2);
  expect(navigation.openChat).toHaveBeenCalledWith('club');
  expect(pending()).toBeNull();
});

it('does not send whoever is banned for another invitation', async () => {
  await invitation.open(TOKEN);
  // The ban is recognised by its exact message before the status is looked at; by its 403 alone it
  // would make the invitation bad.
  communitiesApi.acceptInvite.mockRejectedValueOnce(new ApiError('Unable to join this community', 403));
  await invitation.accept();
  expect(pending()).toMatchObject({ error: expect.stringContaining('снять блокировку'), isBad: false });
});

it('joins at once when the details were seen already', async () => {
  communitiesApi.acceptInvite.mockRejectedValueOnce(new ApiError('Invite revoked', 410));
  await invitation.open(TOKEN, true);
  expect(pending()).toMatchObject({ invite: null, error: 'Приглашение отозвано', submitting: false });

  communitiesApi.acceptInvite.mockResolvedValue({ kind: 'group', chatId: 'club' });
  // Opened again rather than accepted, because `accept` does nothing while there are no details.
  await invitation.open(TOKEN, true);
  expect(navigation.openChat).toHaveBeenCalledWith('club');
  expect(communitiesApi.getInvitePreview).not.toHaveBeenCalled();
});

it('shows the newest invitation, whichever response comes last', async () => {
  let answerFirst = (_: unknown) => {};
  communitiesApi.getInvitePreview.mockReturnValueOnce(new Promise((resolve) => (answerFirst = resolve)));
  const first = invitation.open(TOKEN);
  // Replaces the pending object, so the late answer to the first request no longer finds its own
  // and is dropped.
  await invitation.open(`${TOKEN}2`);
  answerFirst({ invite: { ...group, name: 'Другая' } });
  await first;
  expect(pending()).toMatchObject({ token: `${TOKEN}2`, invite: group });
});

it('stays where the user went while joining', async () => {
  await invitation.open(TOKEN);
  communitiesApi.acceptInvite.mockImplementation(async () => {
    // Joining took number 1 and this makes it 2, so the chat isn't opened, though the invitation
    // still closes.
    moves++;
    return { kind: 'group', chatId: 'club' };
  });
  await invitation.accept();
  expect(navigation.openChat).not.toHaveBeenCalled();
  expect(pending()).toBeNull();
});

it.each([
  [
    'a service without an answer',
    new RequestTimeoutError(),
    'Сервер не ответил вовремя. Попробуйте ещё раз.',
  ],
  [
    'no connection',
    new TypeError('Failed to fetch'),
    'Нет соединения с сервером. Проверьте интернет и попробуйте ещё раз.',
  ],
  [
    'a restart of the service',
    new ApiError('', 502),
    'Сервис временно недоступен. Попробуйте ещё раз позже.',
  ],
  ['too many requests', new ApiError('', 429), 'Не удалось выполнить действие. Попробуйте ещё раз.'],
])('does not call an invitation bad for %s', async (_, trouble, error) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Fails one request; the next `open` falls back to the default preview.
  communitiesApi.getInvitePreview.mockRejectedValueOnce(trouble);
  await invitation.open(TOKEN);
  expect(pending()).toMatchObject({ invite: null, error, isBad: false });
  await invitation.open(TOKEN);
  expect(pending()).toMatchObject({ invite: group, error: null });
  communitiesApi.getInvitePreview.mockRejectedValueOnce(new ApiError('Community invite not found', 404));
  await invitation.open(TOKEN);
  expect(pending()).toMatchObject({ error: 'Приглашение недоступно', isBad: true });
});

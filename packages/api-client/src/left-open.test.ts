/*
 * Checks through the public clients that sparse answers are still accepted. Each case builds a
 * client whose connection answers with one fixed body, calls one method and looks at what comes
 * out. The assertions are soft, so one failing case does not hide the later ones.
 */
import { expect, test } from 'vitest';
import { createChatsClient, createCommunitiesClient, createUsersClient } from './index';

/**
 * Every call makes a new Response, because a body can be read only once.
 */
const answering = (body: unknown) => ({ fetch: async () => Response.json(body) });

test('an answer may leave out what the client can do without', async () => {
  const request = {
    id: 'r',
    direction: 'incoming',
    status: 'approved',
    senderUserId: 'anna',
    recipientUserId: 'boris',
    chatId: 'c',
    canMessage: true,
  };
  // Further statuses are the service's.
  const chats = createChatsClient('', {}, answering(request));
  // `catch(String)` turns a rejection into text, so that it fails this comparison with its message
  // instead of ending the test.
  expect.soft(await chats.acceptConversationRequest('r').catch(String)).toMatchObject({ canMessage: true });
  const relationship = { counterpartUserId: 'anna', canMessage: true, requests: [request] };
  const state = await createChatsClient('', {}, answering(relationship)).getConversationRelationshipState(
    'anna',
  );
  // A refused entry might vanish from the list without an error, so the length is checked.
  expect.soft(state.requests).toHaveLength(1);

  // The list says only what has become of each request.
  const listed = { id: 'r', status: 'pending', resolvedAt: null };
  const all = createChatsClient('', {}, answering({ requests: [listed] }));
  // `toEqual` also fails on members filled in with defaults, such as a null `reason`, which
  // `toMatchObject` would let through.
  expect.soft(await all.listConversationRequests()).toEqual({ requests: [listed] });

  // A profile is less than the account, which it is merged into.
  const profile = { id: 'anna', username: 'anna', displayNameMode: 'username', avatarUrl: '/a' };
  const names = { firstName: null, lastName: null, phone: null };
  const saved = await createUsersClient('', {}, answering({ ...profile, ...names }))
    .updateProfile(names)
    .catch(String);
  // The answer has no email and must come back without an invented one.
  expect.soft(saved).toEqual({ ...profile, ...names });

  // Only false means listening only.
  const access = { serverUrl: 'ws://rooms', participantToken: 't' };
  const voice = await createCommunitiesClient('', {}, answering(access)).getVoiceAccess('hall');
  expect.soft(voice.canPublish).not.toBe(false);

  // Whatever is no group counts as a community.
  const invite = { kind: 'public-community', name: 'Клуб', memberCount: 2 };
  const preview = createCommunitiesClient('', {}, answering({ invite })).getInvitePreview('t');
  expect.soft(await preview.catch(String)).toMatchObject({ invite: { kind: 'community', name: 'Клуб' } });

  // An invitation has its address.
  const made = createCommunitiesClient('', {}, answering({ invite: { url: 'https://a/invite/t' } }));
  expect
    .soft(await made.createInvite('c').catch(String))
    .toMatchObject({ invite: { url: 'https://a/invite/t' } });
});

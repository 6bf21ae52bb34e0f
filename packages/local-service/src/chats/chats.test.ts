/*
 * Drives a running service through its HTTP routes and its socket, as three registered users who
 * stay connected throughout. The service and these users are shared by all tests, so a test makes
 * its own chats, and registers further people where it changes privacy settings or needs a new
 * name. Most tests start with `createGroup`, which makes anna the owner, and `send`. Events gather
 * in each client's `received` and are emptied before every test; `next` takes one out and `count`
 * tells how many are left, so a `count` of 0 after `next` means that there was exactly one.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';

let service: LocalService;
let anna: TestClient;
let boris: TestClient;
let vera: TestClient;

beforeAll(async () => {
  service = await startTestService();
  // `map` yields an array of unknown length, hence the cast to a tuple of three.
  [anna, boris, vera] = (await Promise.all(
    ['Анна', 'Борис', 'Вера'].map((name) => TestClient.register(service.origin, name)),
  )) as [TestClient, TestClient, TestClient];
  // Connected users receive messages at once, which is why a message to them is reported as
  // delivered without further steps.
  await Promise.all([anna.connect(), boris.connect(), vera.connect()]);
});
afterAll(async () => {
  for (const client of [anna, boris, vera]) client.disconnect();
  await service.close();
});
beforeEach(() => {
  // Setting the length to 0 empties the same array in place, so the client goes on filling the one
  // it already holds.
  for (const client of [anna, boris, vera]) client.received.length = 0;
});

/**
 * The default `[boris]` is evaluated at each call, after `beforeAll` has assigned the client. Anna
 * is not listed among the participants, since she is the one who creates the group.
 */
async function createGroup(title = 'Поход', members = [boris]): Promise<string> {
  const answer = await anna.post('/chats/group', { title, participantIds: members.map(({ id }) => id) });
  return answer.body.chatId;
}

/**
 * The options are spread last, so a test can put its own `clientMessageId` in place of the random
 * one. With the random one, two sends of the same text are two messages.
 */
const send = (client: TestClient, chatId: string, text: string, options: object = {}) =>
  client.post(`/chats/${chatId}/messages`, { text, clientMessageId: randomUUID(), ...options });

describe('sending', () => {
  it('stores a message once, however often its answer is lost', async () => {
    const chatId = await createGroup();
    const message = { clientMessageId: 'mine-1' };
    // `times: 2` covers just the two sends that are expected to reject; the third gets its answer
    // through.
    service.faults?.add({ method: 'POST', path: '/messages$', dropAnswer: true, times: 2 });
    await expect(send(anna, chatId, 'Привет', message)).rejects.toThrow();
    await expect(send(anna, chatId, 'Привет', message)).rejects.toThrow();
    const answer = await send(anna, chatId, 'Привет', message);

    const { body } = await boris.get(`/chats/${chatId}/messages`);
    // Three requests reached the service with the same id, and the third was answered with the
    // message that the first had stored.
    expect(body.messages).toHaveLength(1);
    expect(body.messages[0]).toMatchObject({ id: answer.body.messageId, text: 'Привет' });
    expect(body.messages[0].clientMessageId).toBeUndefined();

    const event = await boris.next('message:new');
    expect(event).toMatchObject({ chatId, messageId: answer.body.messageId, senderDisplayName: 'Анна' });
    // The client's own id goes back to the sender alone, who can match the event with the message
    // they sent; other readers get it neither in the event nor in the list.
    expect(event['clientMessageId']).toBeUndefined();
    expect(await anna.next('message:new')).toMatchObject({ clientMessageId: 'mine-1' });
    expect(await boris.count('message:new')).toBe(0);

    // Without an id no message counts as a repeat.
    const other = await createGroup('Другая', []);
    // If an empty id counted as an id, the second text would be answered with the first message.
    for (const text of ['раз', 'два']) {
      const { status, body: sent } = await send(anna, other, text, { clientMessageId: '' });
      expect([status, sent.text]).toEqual([200, text]);
    }

    // The id is unique per sender: the same id from another user is another message.
    await send(boris, chatId, 'И тебе', message);
    // One message from anna and one from boris, both under 'mine-1'.
    expect((await anna.get(`/chats/${chatId}/messages`)).body.messages).toHaveLength(2);
  });

  it('finds mentions, quotes and status for each reader', async () => {
    const chatId = await createGroup('Ужин', [boris, vera]);
    const question = await send(anna, chatId, '@Борис, где 🍕?', {
      mentions: [
        { type: 'user', userId: boris.id, start: 0, length: 6 },
        { type: 'user', userId: boris.id, start: 3, length: 6 },
        { type: 'user', userId: boris.id, start: { toString: null }, length: 6 },
        { type: 'user', userId: randomUUID(), start: 8, length: 3 },
        { type: 'all', start: 12, length: 99 },
      ],
    });
    expect(question.body.mentions).toEqual([
      { type: 'user', userId: boris.id, start: 0, length: 6, displayText: '@Борис' },
    ]);
    expect(await boris.next('mention:new')).toMatchObject({ chatId, messageId: question.body.messageId });
    expect(await vera.count('mention:new')).toBe(0);
    // Boris and vera are both connected, so the sender hears of the delivery without anybody
    // reading.
    expect(await anna.next('message:delivered')).toEqual({ chatId, messageIds: [question.body.messageId] });

    const reply = await send(boris, chatId, 'Едет', { replyToMessageId: question.body.messageId });
    // The edit comes after the reply, so the quote below shows whether it follows the message or
    // keeps the text as it was when quoted. It is sent without mentions, which also clears the
    // earlier one.
    await anna.patch(`/chats/${chatId}/messages/${question.body.messageId}`, { text: 'Где пицца?' });
    await boris.patch(`/chats/${chatId}/read`, {});
    const { messages } = (await anna.get(`/chats/${chatId}/messages`)).body;
    expect(messages[0].replyQuote).toMatchObject({ text: 'Где пицца?', isDeleted: false });
    // The list runs from the newest back, so index 1 is the question. Vera has not marked it as
    // read, so one reader is enough for 'read'.
    expect(messages[1]).toMatchObject({ deliveryStatus: 'read', mentions: [] });

    await anna.delete(`/chats/${chatId}/messages/${question.body.messageId}`);
    const [quoting] = (await boris.get(`/chats/${chatId}/messages?around=${reply.body.messageId}`)).body
      .messages;
    expect(quoting.replyQuote).toMatchObject({ text: null, isDeleted: true });
  });

  it('tells the sender when a message reaches somebody who was away', async () => {
    // The group starts with anna alone: a connected member would turn the status to 'delivered' at
    // once.
    const chatId = await createGroup('Письма', []);
    const late = await TestClient.register(service.origin, 'Глеб');
    await anna.post(`/chats/${chatId}/participants`, { participantUserId: late.id, role: 'member' });
    const { body } = await send(anna, chatId, 'Прочти, когда вернёшься');
    expect(body.deliveryStatus).toBe('sent');
    await late.connect();
    expect(await anna.next('message:delivered')).toEqual({ chatId, messageIds: [body.messageId] });
    // `afterAll` disconnects only the three shared clients, so a test closes the connections of
    // those it registers.
    late.disconnect();
  });
});

it('pages through messages of the same moment without a gap or a repeat', async () => {
  const chatId = await createGroup();
  const texts = Array.from({ length: 25 }, (_, index) => `№ ${index}`);
  // Sending all at once makes many messages fall into the same millisecond, which is the hard case
  // for a cursor made of a time.
  await Promise.all(texts.map((text, index) => send(index % 2 ? anna : boris, chatId, text)));

  const seen: string[] = [];
  let page = (await anna.get(`/chats/${chatId}/messages?limit=10`)).body;
  for (;;) {
    seen.push(...page.messages.map((message: { text: string }) => message.text));
    // The cursor is the `createdAt` of the page's last message, so paging works only as long as no
    // two messages of the chat share that value.
    expect(page.nextCursor).toBe(page.messages.at(-1).createdAt);
    if (!page.hasMore) break;
    // What is written meanwhile must not move the pages.
    await send(boris, chatId, 'ещё');
    // The 25 texts come as pages of 10, 10 and 5. The two messages written in between are newer
    // than the cursor and must not show up in `seen`.
    page = (await anna.get(`/chats/${chatId}/messages?limit=10&before=${page.nextCursor}`)).body;
  }
  expect(seen.toSorted()).toEqual(texts.toSorted());

  // One request holds all 27 messages, the 25 numbered ones and the two written during paging.
  const all = (await anna.get(`/chats/${chatId}/messages?limit=100`)).body.messages;
  const times = all.map((message: { createdAt: string }) => message.createdAt);
  expect(new Set(times).size).toBe(times.length);
  // ISO times in the same format sort as text in the order of time, so reversing them gives newest
  // first.
  expect(times).toEqual(times.toSorted().reverse());

  const middle = all[12];
  const around = (await anna.get(`/chats/${chatId}/messages?around=${middle.id}&limit=5`)).body;
  // Five messages around index 12 are those from 10 to 14, two on either side. Older ones remain
  // after 14, hence `hasMore`.
  expect(around.messages).toEqual(all.slice(10, 15));
  expect(around).toMatchObject({ hasMore: true, nextCursor: all[14].createdAt });
});

describe('read marks', () => {
  const unread = async (client: TestClient, chatId: string) => {
    const { chats } = (await client.get('/chats')).body;
    return chats.find((chat: { id: string }) => chat.id === chatId).unreadCount;
  };

  it('count what others wrote after the mark, which never moves back', async () => {
    const chatId = await createGroup();
    const sent = [];
    for (const text of ['раз', 'два', 'три']) sent.push((await send(anna, chatId, text)).body);
    // A sender's own messages do not count as unread for them.
    expect([await unread(anna, chatId), await unread(boris, chatId)]).toEqual([0, 3]);

    // Without an id the field is missing from the JSON body, and the mark then moves to the newest
    // message.
    const read = (messageId?: string) => boris.patch(`/chats/${chatId}/read`, { messageId });
    expect((await read(sent[1].id)).body.receipt).toEqual({
      userId: boris.id,
      lastReadAt: sent[1].createdAt,
    });
    expect(await anna.next('chat:read')).toMatchObject({ userId: boris.id, lastReadAt: sent[1].createdAt });
    expect(await unread(boris, chatId)).toBe(1);
    // The mark stands at the second message. Neither the first message nor an unknown id moves it,
    // and the answer is the mark as it stands.
    expect((await read(sent[0].id)).body.receipt.lastReadAt).toBe(sent[1].createdAt);
    expect((await read(randomUUID())).body.receipt.lastReadAt).toBe(sent[1].createdAt);
    // The one event of the real move was taken above; the two reads without effect must not
    // announce anything.
    expect(await anna.count('chat:read')).toBe(0);

    await anna.delete(`/chats/${chatId}/messages/${sent[2].id}`);
    expect(await unread(boris, chatId)).toBe(0);
    // A repeated deletion must not lower the count again: it would go from 0 to -1, and the next
    // message would bring it to 0 instead of 1.
    await anna.delete(`/chats/${chatId}/messages/${sent[2].id}`);
    await send(anna, chatId, 'четыре');
    expect(await unread(boris, chatId)).toBe(1);
    await read();
    expect(await unread(boris, chatId)).toBe(0);
  });
});

describe('drafts', () => {
  const value = (text: string) => ({ text, contentFormat: 'plain', mentions: [], dismissedPreviewUrls: [] });

  it('keep the later writer from overwriting what it has not seen', async () => {
    const chatId = await createGroup();
    // A null text is passed on as a null value, which asks for the draft to be emptied.
    const save = (baseRevision: number, mutationId: string, text: string | null) =>
      anna.put(`/chats/${chatId}/draft`, { baseRevision, mutationId, value: text && value(text) });

    expect((await save(0, 'a', 'Здрав')).body).toMatchObject({ accepted: true, state: { revision: 1 } });
    // The repeated `mutationId` is recognised as the same save. It is accepted although its base
    // is now behind, and the revision stays at 1.
    expect((await save(0, 'a', 'Здрав')).body).toMatchObject({ accepted: true, state: { revision: 1 } });
    // A different save on base 0 has not seen revision 1. It is turned down with status 200 and
    // the current state, so that the client can go on from there.
    const lost = await save(0, 'b', 'Другое');
    expect(lost.status).toBe(200);
    expect(lost.body).toMatchObject({ accepted: false, state: { revision: 1, value: { text: 'Здрав' } } });
    expect(await anna.next('draft:changed')).toEqual({ chatId });

    await save(1, 'c', 'Здравствуйте');
    // The draft is at revision 2 by now. A message sent from revision 1 leaves it alone, so what
    // was typed since is not lost.
    await send(anna, chatId, 'старое', { draftVersion: { revision: 1, mutationId: 'a' } });
    expect((await anna.get(`/chats/${chatId}/draft`)).body.value.text).toBe('Здравствуйте');
    // Revision and `mutationId` both match, so sending clears the draft, and the clearing counts
    // as revision 3.
    await send(anna, chatId, 'Здравствуйте', { draftVersion: { revision: 2, mutationId: 'c' } });
    expect((await anna.get(`/chats/${chatId}/draft`)).body).toMatchObject({ revision: 3, value: null });
    // The base is behind here too, but the draft is already empty, so the request is accepted
    // without a new revision.
    expect((await save(2, 'd', null)).body).toMatchObject({ accepted: true, state: { revision: 3 } });
    // Drafts belong to one user in one chat: boris still has revision 0.
    expect((await boris.get(`/chats/${chatId}/draft`)).body).toMatchObject({ revision: 0, value: null });
  });

  it('of protected chats are never taken in readable form', async () => {
    const { chatId } = (await anna.post('/chats/direct/enroll', { participantUserId: boris.id })).body;
    const draft = { baseRevision: 0, mutationId: 'a', value: value('тайна') };
    expect((await anna.put(`/chats/${chatId}/draft`, draft)).status).toBe(400);
    expect((await anna.get(`/chats/${chatId}/draft`)).body).toMatchObject({ revision: 0, value: null });
    // The refusal goes beyond drafts: a readable message is not taken in such a chat either.
    expect((await send(anna, chatId, 'тайна')).status).toBe(409);
    // Two people share one direct chat, so it is deleted here to leave none between anna and boris
    // for the tests below.
    await anna.delete(`/chats/${chatId}`);
  });
});

describe('rights', () => {
  it('hide a chat from everybody outside it, over HTTP and the socket', async () => {
    const chatId = await createGroup();
    const { messageId } = (await send(anna, chatId, 'секрет')).body;
    const path = `/chats/${chatId}`;
    // Each row is a method, a path below the chat and, where needed, a body. A new route that
    // reads or changes a chat belongs in this table.
    for (const [method, tail, body] of [
      ['GET', ''],
      ['GET', '/messages'],
      ['GET', '/calls?'],
      ['GET', '/draft'],
      ['GET', '/pinned-messages'],
      ['GET', '/messages/search?q=секрет'],
      ['POST', '/messages', { text: 'я тут' }],
      ['PATCH', '/read', {}],
      ['POST', `/messages/${messageId}/reactions`, { emoji: '👍' }],
      ['POST', `/messages/${messageId}/forward`, { targetChatId: randomUUID(), clientMessageId: 'x' }],
      ['POST', '/pin'],
      ['POST', '/participants', { participantUserId: vera.id, role: 'member' }],
      ['DELETE', ''],
    ] as const) {
      const answer = await vera.request(method, path + tail, body);
      // Method and path are compared along with the status so that a failure shows which row it
      // was. An outsider gets 404 and not 403, the answer that a deleted chat gives too.
      expect([method, tail, answer.status, answer.body.message]).toEqual([
        method,
        tail,
        404,
        'Chat not found',
      ]);
    }
    vera.emit('chat:join', { chatId });
    expect(await vera.next('chat:join:result')).toMatchObject({ chatId, ok: false });
    vera.emit('typing:start', { chatId });
    expect(await vera.count('message:new')).toBe(0);
    expect(await boris.count('typing:start')).toBe(0);
    boris.emit('typing:start', { chatId });
    // The first typing event that anna gets must name boris; had vera's got through, it would be
    // found here instead. It also shows that the event works for members.
    expect(await anna.next('typing:start')).toEqual({ chatId, userId: boris.id });
  });

  it('let owners, admins and members do what is theirs in a group', async () => {
    const chatId = await createGroup('Дача', [boris, vera]);
    const people = `/chats/${chatId}/participants`;
    // Takes functions rather than promises, because each call must start only after the one before
    // it has finished: later answers depend on the roles that earlier calls set.
    const statuses = async (...calls: (() => Promise<{ status: number }>)[]) => {
      const all = [];
      for (const call of calls) all.push((await call()).status);
      return all;
    };
    // In order: as a member boris may neither rename the group nor remove vera (403, 403). Anna
    // makes him an admin and he renames it (200, 200). An admin may not hand out roles or remove
    // the owner (403, 403). The owner cannot leave while she owns the group (409), and handing it
    // over needs `confirmed` (400). Removing a plain member is within an admin's rights (200).
    expect(
      await statuses(
        () => boris.patch(`/chats/${chatId}`, { title: 'Моя дача' }),
        () => boris.delete(`${people}/${vera.id}`),
        () => anna.patch(`${people}/${boris.id}`, { role: 'admin' }),
        () => boris.patch(`/chats/${chatId}`, { title: 'Наша дача' }),
        () => boris.patch(`${people}/${vera.id}`, { role: 'admin' }),
        () => boris.delete(`${people}/${anna.id}`),
        () => anna.post(`/chats/${chatId}/leave`),
        () => anna.post(`/chats/${chatId}/transfer-ownership`, { newOwnerUserId: boris.id }),
        () => boris.delete(`${people}/${vera.id}`),
      ),
    ).toEqual([403, 403, 200, 200, 403, 403, 409, 400, 200]);
    expect(await vera.next('chat:removed')).toEqual({ chatId });
    expect((await vera.get(`/chats/${chatId}`)).status).toBe(404);

    const transfer = { newOwnerUserId: boris.id, confirmed: true };
    expect((await anna.post(`/chats/${chatId}/transfer-ownership`, transfer)).status).toBe(200);
    const { chat } = (await anna.get(`/chats/${chatId}`)).body;
    // The former owner stays in the group as an admin.
    expect(chat).toMatchObject({ title: 'Наша дача', ownerId: boris.id, currentUserRole: 'admin' });
  });

  it('end for a picture that is still arriving', async () => {
    const chatId = await createGroup();
    const member = `/chats/${chatId}/participants/${boris.id}`;
    await anna.patch(member, { role: 'admin' });
    const form = new FormData();
    form.append('file', new Blob([Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')]), 'a.png');
    // The request is never sent. It only encodes the form, giving the bytes of the body and the
    // headers with the matching boundary.
    const { headers, body } = new Request(service.origin, { method: 'POST', body: form });
    const picture = new Uint8Array(await new Response(body).arrayBuffer());
    // `start` runs as soon as the stream is built, so the listener for the request is in place
    // before `fetch` sends anything.
    const arriving = new ReadableStream({
      async start(stream) {
        // The last 10 bytes are held back. They belong to the closing boundary, so the service
        // cannot take the form for complete yet.
        stream.enqueue(picture.subarray(0, -10));
        await new Promise((resolve) => service.service.http.server.once('request', resolve));
        // Boris is removed only once his upload has begun. Removed earlier, he would be refused at
        // the start, and the check after the picture has arrived would go untested.
        await anna.delete(member);
        stream.enqueue(picture.subarray(-10));
        stream.close();
      },
    });
    // `fetch` demands `duplex: 'half'` for a body that is a stream; the cast is there for the
    // option's sake.
    const answer = await fetch(`${service.origin}/chats/${chatId}/avatar`, {
      method: 'POST',
      headers: { ...Object.fromEntries(headers), Authorization: `Bearer ${boris.accessToken}` },
      body: arriving,
      duplex: 'half',
    } as RequestInit);
    expect(answer.status).toBe(404);
    expect((await anna.get(`/chats/${chatId}`)).body.chat.avatarUrl).toBeNull();
    // This looks at the whole table, so it holds only while no earlier test leaves an avatar
    // behind.
    expect(service.service.database.all('SELECT * FROM avatars')).toEqual([]);
  });
});

it('takes a repeat for done when the answer to leaving, handing over or deleting was lost', async () => {
  const chatId = await createGroup('Хор', [boris, vera]);
  const path = `/chats/${chatId}`;
  const transfer = { newOwnerUserId: boris.id, confirmed: true };
  // The order matters: vera leaves as a member, anna hands the group to boris, and only as the new
  // owner may he delete it.
  for (const [client, method, tail, body] of [
    [vera, 'POST', '/leave'],
    [anna, 'POST', '/transfer-ownership', transfer],
    [boris, 'DELETE', ''],
  ] as const) {
    service.faults?.add({ method, path: `${path}${tail}$`, dropAnswer: true });
    await expect(client.request(method, path + tail, body)).rejects.toThrow();
    // By the time of the repeat the sender has lost the standing that the request needs, having
    // left, handed over or deleted, and still gets 200.
    expect([tail, (await client.request(method, path + tail, body)).status]).toEqual([tail, 200]);
  }
  expect((await anna.get(path)).status).toBe(404);
  // For anna, who did not delete the group, the same request is no repeat, and the chat is simply
  // gone.
  expect((await anna.delete(path)).status).toBe(404);
});

it('makes one group of a repeated request and one chat for two people', async () => {
  const group = { title: 'Кино', participantIds: [boris.id], creationRequestId: 'g1' };
  const [first, second] = [await anna.post('/chats/group', group), await anna.post('/chats/group', group)];
  expect(second.body).toEqual(first.body);
  // A `creationRequestId` counts per user: the same 'g1' from boris makes another group.
  expect((await boris.post('/chats/group', { ...group, participantIds: [] })).body).not.toEqual(first.body);

  // Both sides ask at the same moment, each naming the other, and must end up in one chat.
  const [own, other] = await Promise.all([
    anna.post('/chats/direct/enroll', { participantUserId: vera.id }),
    vera.post('/chats/direct/enroll', { participantUserId: anna.id }),
  ]);
  expect(own.body).toEqual({ chatId: other.body.chatId, cryptoMode: 'e2ee_enrolling' });
});

it('lets those answer to whom somebody has written first who hears contacts only', async () => {
  const shy = await TestClient.register(service.origin, 'Лена');
  const write = (from: TestClient, to: TestClient) =>
    from.post('/chats/direct/messages', { participantUserId: to.id, text: 'Привет' });
  // Anna writes before the setting changes, so this conversation was begun by her and not by
  // `shy`.
  await write(anna, shy);
  await shy.patch('/users/me/privacy', { messagePermission: 'contacts' });
  await write(shy, boris);
  await write(shy, anna);
  // `shy` wrote to boris first, which lets him answer although he is not a contact.
  expect((await write(boris, shy)).status).toBe(200);
  expect((await boris.get(`/conversation-requests/with/${shy.id}`)).body.canMessage).toBe(true);
  // Whoever was only answered is kept out.
  expect((await write(anna, shy)).status).toBe(403);
});

it('takes no correction or reaction for somebody who hears contacts only, but a deletion', async () => {
  const shy = await TestClient.register(service.origin, 'Ольга');
  // The message has to be sent before the setting changes, or it would be refused itself.
  const sent = await anna.post('/chats/direct/messages', { participantUserId: shy.id, text: 'Привет' });
  await shy.patch('/users/me/privacy', { messagePermission: 'contacts' });
  const path = `/chats/${sent.body.chatId}/messages/${sent.body.messageId}`;
  expect((await anna.patch(path, { text: 'Ответь' })).status).toBe(403);
  expect((await anna.post(`${path}/reactions`, { emoji: '😡' })).status).toBe(403);
  // Deleting brings nothing new to the recipient, so it stays open to the sender.
  expect((await anna.delete(path)).status).toBe(200);
});

it('asks before a conversation with somebody who hears contacts only', async () => {
  const shy = await TestClient.register(service.origin, 'Даша');
  await shy.patch('/users/me/privacy', { messagePermission: 'contacts' });
  const refused = await anna.post('/chats/direct/enroll', { participantUserId: shy.id });
  expect(refused).toMatchObject({
    status: 403,
    body: { message: 'This user accepts messages from contacts only' },
  });

  const ask = () => anna.post('/conversation-requests', { recipientUserId: shy.id, reason: 'Привет' });
  // The conversation request is removed with the chat; otherwise neither user could write to the other again.
  const withdrawn = (await ask()).body;
  await anna.delete(`/chats/${withdrawn.chatId}`);
  const asked = (await ask()).body;
  expect((await anna.get(`/chats/${asked.chatId}`)).status).toBe(200);
  expect(asked).toMatchObject({ status: 'pending', direction: 'outgoing', canAccept: false });
  // Asking again while a request is pending returns that same request, even without a reason.
  expect((await anna.post('/conversation-requests', { recipientUserId: shy.id })).body.id).toBe(asked.id);
  // Only the recipient can accept; for the asker the request does not exist under this path.
  expect((await anna.post(`/conversation-requests/${asked.id}/accept`)).status).toBe(404);
  expect((await shy.get(`/conversation-requests/with/${anna.id}`)).body.canMessage).toBe(false);

  await shy.post(`/conversation-requests/${asked.id}/accept`);
  // A second acceptance changes nothing and is answered like the first.
  expect((await shy.post(`/conversation-requests/${asked.id}/accept`)).body.status).toBe('accepted');
  expect((await anna.get(`/conversation-requests/with/${shy.id}`)).body.canMessage).toBe(true);
  // The request already made a chat, and starting an encrypted conversation goes on in that one.
  expect((await anna.post('/chats/direct/enroll', { participantUserId: shy.id })).body.chatId).toBe(
    asked.chatId,
  );
});

/**
 * Gives the ids in the order of the search results, since the ranking is what one of the tests
 * checks.
 */
const find = async (q: string) =>
  (await anna.get(`/users/search?q=${encodeURIComponent(q)}`)).body.users.map(({ id }: { id: string }) => id);

it('finds first whoever has exactly the name, then whoever is called so', async () => {
  // The random part keeps people from other tests out of the results, so the whole list can be
  // compared.
  const name = `Ева${randomUUID().slice(0, 4)}`;
  const longer = await TestClient.register(service.origin, `${name}-Мария`);
  const namesake = await TestClient.register(service.origin, `${name} Громова`);
  const exact = await TestClient.register(service.origin, name);
  // `namesake` has the name as a separate word, `longer` only as part of a hyphenated one. The
  // best match was registered last, so a list in order of registration would fail here.
  expect(await find(name)).toEqual([exact.id, namesake.id, longer.id]);
});

it('shows people no more than their privacy allows', async () => {
  const name = `Елена${randomUUID().slice(0, 4)}`;
  const hidden = await TestClient.register(service.origin, name, `алёна-${randomUUID()}@почта.рф`);
  // The name is found in capitals too, so the search ignores case beyond Latin letters.
  expect(await find(name.toUpperCase())).toEqual([hidden.id]);
  expect(await find(hidden.email)).toEqual([]);
  // `hidden` adds anna, not the other way round: whose contact one is decides what one may find.
  await hidden.post(`/contacts/${anna.id}`);
  expect(await find(hidden.email)).toEqual([hidden.id]);

  // 'nobody' shuts out contacts as well, and anna is one by now. The unknown field `extra` does
  // not keep the setting from being saved.
  await hidden.patch('/users/me/privacy', { nameVisibility: 'nobody', extra: true });
  expect(await find(name)).toEqual([]);
  expect((await anna.get(`/users/${hidden.id}/profile`)).body).toMatchObject({
    displayName: 'Пользователь',
    firstName: null,
  });
});

it('searches texts and lists links from the newest back', async () => {
  const chatId = await createGroup();
  // The comma and the full stop after the addresses are there to show that they do not become part
  // of a link.
  await send(
    anna,
    chatId,
    `Смотри https://www.nadri.example/a, и https://nadri.example/b. ${'я'.repeat(60)}`,
  );
  await send(boris, chatId, 'ЁЛКА у окна');
  // The spaces around the query are dropped, and its small letters match 'ЁЛКА'.
  const search = (await anna.get(`/chats/${chatId}/messages/search?q=${encodeURIComponent(' ёлка ')}`)).body;
  expect(search).toMatchObject({
    hasMore: false,
    results: [{ fragment: 'ЁЛКА у окна', author: { id: boris.id } }],
  });

  const links = (await anna.get(`/chats/${chatId}/shared-content?category=links&limit=1`)).body;
  expect(links.items.map(({ url, domain }: { url: string; domain: string }) => [url, domain])).toEqual([
    ['https://www.nadri.example/a', 'nadri.example'],
    ['https://nadri.example/b', 'nadri.example'],
  ]);
});

it('keeps reactions and pins once each and forwards with the first author', async () => {
  const chatId = await createGroup();
  const { messageId } = (await send(anna, chatId, 'Новость')).body;
  const path = `/chats/${chatId}/messages/${messageId}`;
  await boris.post(`${path}/reactions`, { emoji: '🎉' });
  const { reactions } = (await boris.post(`${path}/reactions`, { emoji: '🎉' })).body;
  expect(reactions).toMatchObject([{ emoji: '🎉', count: 1, me: true }]);
  // `count` is the same for everyone, `me` depends on who asks.
  expect((await anna.get(`${path}/reactions`)).body.reactions).toMatchObject([{ count: 1, me: false }]);
  await anna.next('reaction:added');
  // The second, identical reaction changed nothing and so sent no event.
  expect(await anna.count('reaction:added')).toBe(0);
  expect((await boris.delete(`${path}/reactions`, { emoji: '🎉' })).body.reactions).toEqual([]);

  await boris.post(`${path}/pin`);
  expect((await anna.get(`/chats/${chatId}/pinned-messages`)).body.pinnedMessages).toMatchObject([
    { messageId, pinnedByUserId: boris.id, text: 'Новость' },
  ]);

  const targetChatId = await createGroup('Другая', [boris]);
  const forward = { targetChatId, clientMessageId: 'f1' };
  const first = await boris.post(`${path}/forward`, forward);
  // The original is deleted between the two attempts, so the repeat can succeed only by its
  // `clientMessageId`, without reading the original again.
  await anna.delete(path);
  expect((await boris.post(`${path}/forward`, forward)).body).toEqual(first.body);
  const [forwarded] = (await anna.get(`/chats/${targetChatId}/messages`)).body.messages;
  // Boris forwarded the message, but anna, who wrote it, is named as its sender.
  expect(forwarded).toMatchObject({ text: 'Новость', forwardedFrom: { senderId: anna.id } });
});

it('invites into a group by a link until it is revoked', async () => {
  const chatId = await createGroup('Хор', []);
  const { invite } = (await anna.post(`/chats/${chatId}/invites`)).body;
  expect(invite.url).toBe(`https://nadri.example/invite/${invite.token}`);
  // This client has not registered, as the public view of an invite asks for no account.
  const stranger = new TestClient(service.origin);
  expect((await stranger.get(`/public/invites/${invite.token}`)).body).toMatchObject({
    status: 'active',
    invite: { kind: 'group', name: 'Хор', memberCount: 1 },
  });
  for (let attempt = 0; attempt < 2; attempt++) {
    // Accepting again as a member gives the same answer as joining did.
    expect((await vera.post(`/invites/${invite.token}/accept`)).body).toEqual({ kind: 'group', chatId });
  }
  await anna.delete(`/chats/${chatId}/invites/${invite.token}`);
  const revoked = await boris.get(`/invites/${invite.token}`);
  // A revoked link answers 410, so it can be told apart from one that never existed.
  expect(revoked.status).toBe(410);
  expect(revoked.body.message).toContain('revoked');
});

it('lets nobody back into a group by a link that was made before their removal', async () => {
  const chatId = await createGroup('Свои', []);
  const invite = async () => (await anna.post(`/chats/${chatId}/invites`)).body.invite.token;
  const enter = async (client: TestClient, token: string) =>
    (await client.post(`/invites/${token}/accept`)).status;
  const known = await invite();
  expect(await enter(vera, known)).toBe(200);
  await anna.delete(`/chats/${chatId}/participants/${vera.id}`);
  // The link itself is still good, as boris shows below; it is vera's removal that makes it void
  // for her.
  expect(await enter(vera, known)).toBe(410);
  expect((await vera.get(`/chats/${chatId}/messages`)).status).toBe(404);
  expect(await enter(boris, known)).toBe(200);
  // Invite and removal are compared by time in milliseconds. The pause puts the new invite surely
  // after the removal, not in the same millisecond.
  await new Promise((resolve) => setTimeout(resolve, 2));
  expect(await enter(vera, await invite())).toBe(200);
});

it('shows a partner the name as soon as they may know it, and no longer than that', async () => {
  const partner = await TestClient.register(service.origin, 'Глеб');
  await partner.connect();
  await anna.post('/chats/direct/messages', { participantUserId: partner.id, text: 'Привет' });
  // Takes the event that the message itself caused, so that `title` waits for the one that follows
  // the change of privacy or contacts.
  await partner.next('chat:updated');
  const title = async () => {
    await partner.next('chat:updated');
    // The partner has just been registered and has a single chat, so index 0 is the one with anna.
    return (await partner.get('/chats')).body.chats[0].title;
  };
  // Anna is shared and keeps this setting, so tests that expect others to see her name have to
  // stand above this one.
  await anna.patch('/users/me/privacy', { nameVisibility: 'contacts' });
  expect(await title()).not.toBe('Анна');
  await anna.post(`/contacts/${partner.id}`);
  expect(await title()).toBe('Анна');
  partner.disconnect();
});

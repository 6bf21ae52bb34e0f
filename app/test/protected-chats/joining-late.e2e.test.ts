/*
 * Follows people and devices that get into a chat late, get in again, or drop out of it, and
 * checks which messages each of them can read afterwards. A typical test creates an account whose
 * device has no keys on the service, changes the participants through plain requests, and then
 * lets a member's transport bring the encrypted group in line by `resumeEnrollment`, `send` or
 * `admitBeforeLeaving`. Anna and Boris are shared by the tests, but each test makes its own chat.
 * `watch` serves to listen in on steps or to end the application at one of them.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import type { Installation } from './installation';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;

beforeAll(async () => {
  // Just `Date` is faked, and it moves on with real time, so timeouts and network waits work as
  // usual. One test below needs to jump ahead past the lifetime of keys.
  vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true });
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
afterAll(() => world.close());

test('who was away when a chat began finds everything that was written before', async () => {
  const clara = world.install(await TestClient.register(world.service.origin, 'Клара'));
  // Her device is known, but has no keys on the service by which others could add it.
  await clara.transport.registerFirstDevice();
  const chatId = await world.createGroup([anna, boris, clara]);
  for (const text of ['один', 'два']) await anna.transport.send(chatId, text);
  await boris.transport.send(chatId, 'три');
  const state = (await anna.transport.chatState(chatId))!;
  expect(state.membershipPolicy).toBe('deferred_history_v1');
  // Three people take part in the chat, but Clara's device could not be added, so the group has
  // two devices.
  expect(Object.values(state.members)).toHaveLength(2);

  await clara.transport.ensureKeyPackage();
  // Clara's keys are on the service now, and it takes a device already inside to let her in. The
  // next message is therefore the first one sent after that, yet she has to find the three earlier
  // ones too.
  await anna.transport.resumeEnrollment(chatId);
  await anna.transport.send(chatId, 'четыре');
  expect(await clara.read(chatId)).toEqual(['один', 'два', 'три', 'четыре']);
  await clara.transport.send(chatId, 'всё вижу');
  expect(await boris.read(chatId)).toEqual(['один', 'два', 'три', 'четыре', 'всё вижу']);
});

test('somebody who opens a chat while the first device of the account is being registered can read it', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const vera = world.install(await TestClient.register(world.service.origin, 'Вера'));
  await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: vera.userId });
  let reading: Promise<unknown> | undefined;
  vera.watch = (step) => {
    // Opens the chat just before the registration request goes out. `??=` keeps it to one reading
    // even if the step comes again. A failure becomes the value, so it doesn't go unhandled in the
    // meantime and still fails the check below, as does a reading that never began.
    if (step === 'POST /crypto/devices') reading ??= vera.transport.history(chatId).catch((error) => error);
    return 'go on';
  };
  await vera.transport.registerFirstDevice();
  expect(await reading).toHaveLength(0);
});

test('whoever comes later can open a chat that the other one had begun in vain', async () => {
  const emil = world.install(await TestClient.register(world.service.origin, 'Эмиль'));
  const participants = { participantUserId: emil.userId };
  const { chatId } = (await anna.client.post('/chats/direct/enroll', participants)).body;
  await expect(anna.transport.resumeEnrollment(chatId)).rejects.toThrow('ожидает подключения устройств');

  // Nothing has registered a device for Emil before this, so the call has to manage that as well
  // as open the chat that Anna couldn't.
  await emil.transport.resumeEnrollment(chatId);
  await emil.transport.send(chatId, 'я здесь');
  expect(await anna.read(chatId)).toEqual(['я здесь']);
});

test('several who are invited without keys keep a message waiting no longer than one', async () => {
  const chatId = await world.createGroup([anna, boris]);
  for (const name of ['Галя', 'Егор', 'Женя']) {
    const away = world.install(await TestClient.register(world.service.origin, name));
    await away.transport.registerFirstDevice();
    await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: away.userId });
  }
  // One number for each `/consume` step: how many `/events` steps came after it and before the
  // next one. The order consume, events, events, consume, events gives [2, 1]. Steps on events
  // before the first consume are left out.
  const looks: number[] = [];
  anna.watch = (step) => {
    if (step.endsWith('/consume')) looks.push(0);
    if (looks.length && step.endsWith('/events')) looks[looks.length - 1]!++;
    return 'go on';
  };
  await anna.transport.send(chatId, 'кто здесь?');
  anna.watch = () => 'go on';
  expect(looks).toHaveLength(3);
  // The second of the three may be followed by four looks at the events at most. A full wait for
  // each person without keys would add up with the number of people invited.
  expect(looks[1]).toBeLessThan(5);
});

test('a device whose keys have run out since it was let in finds everything', async () => {
  const dima = world.install(await TestClient.register(world.service.origin, 'Дима'));
  await dima.transport.registerFirstDevice();
  const lifetimeSeconds = 120;
  await dima.transport.publishKeyPackage(lifetimeSeconds);
  const chatId = await world.createGroup([anna, dima]);
  await anna.transport.send(chatId, 'успеешь?');
  // Moves the date 121 seconds on, one more than the keys were published for. Dima was added
  // before that, but he first reads after it.
  vi.advanceTimersByTime((lifetimeSeconds + 1) * 1000);
  expect(await dima.read(chatId)).toEqual(['успеешь?']);
  await dima.transport.send(chatId, 'да');
  expect(await anna.read(chatId)).toEqual(['успеешь?', 'да']);
});

test('who was removed and let in again reads on from there', async () => {
  const chatId = await world.createGroup([anna, boris]);
  // Boris reads once before anything is written, so his device is in the group before he is
  // removed.
  await boris.read(chatId);
  await anna.transport.send(chatId, 'до');
  expect(await boris.read(chatId)).toEqual(['до']);
  await anna.client.delete(`/chats/${chatId}/participants/${boris.userId}`);
  await anna.transport.send(chatId, 'без Бориса');
  await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: boris.userId });
  await anna.transport.send(chatId, 'снова вместе');
  // What was sent while he was out stays closed to him, though he keeps what he had read before.
  // Anna's list below has all four messages, the one without him included.
  expect(await boris.read(chatId)).toEqual(['до', 'снова вместе']);
  await boris.transport.send(chatId, 'ура');
  expect(await anna.read(chatId)).toEqual(['до', 'без Бориса', 'снова вместе', 'ура']);
});

test.each([
  ['was invited again', false],
  ['has lost the welcome to a crash', true],
])('who %s is let in before the last other member leaves', async (_, crashes) => {
  const chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'начало');
  expect(await boris.read(chatId)).toEqual(['начало']);
  const path = `/chats/${chatId}`;
  await anna.client.delete(`${path}/participants/${boris.userId}`);
  // Comes between removal and invitation, so Anna's device deals with the removal by itself before
  // it hears that he is back.
  await anna.transport.resumeEnrollment(chatId);
  await anna.client.post(`${path}/participants`, { participantUserId: boris.userId });
  if (crashes) {
    // The application ends before the welcomes are sent, so the service never gets them, while
    // what was stored or sent earlier stays. The interrupted call never settles, which is why
    // `death` is awaited instead. `restart` opens the store again and resets `watch`.
    anna.watch = (step) => (/^POST .*welcomes$/.test(step) ? 'die before' : 'go on');
    void anna.transport.resumeEnrollment(chatId);
    await anna.death;
    anna.restart();
  }
  await anna.client.post(`${path}/transfer-ownership`, { newOwnerUserId: boris.userId, confirmed: true });
  // Has to come before Anna leaves: afterwards nobody inside could let Boris in, and his message
  // below would have no group to go to.
  expect(await anna.transport.admitBeforeLeaving(chatId)).toBe(true);
  await anna.client.post(`${path}/leave`);
  await boris.transport.send(chatId, 'теперь моя');
  expect(await boris.read(chatId)).toEqual(['начало', 'теперь моя']);
});

test('the last member learns that somebody can not be let in yet', async () => {
  const clara = world.install(await TestClient.register(world.service.origin, 'Клара'));
  await clara.transport.registerFirstDevice();
  const chatId = await world.createGroup([anna, boris, clara]);
  await anna.transport.send(chatId, 'начало');
  const steps: string[] = [];
  anna.watch = (step) => {
    steps.push(step);
    return 'go on';
  };
  expect(await anna.transport.admitBeforeLeaving(chatId)).toBe(true);
  // Who isn't the last one changes nothing, and doesn't wait.
  expect(steps.filter((step) => step.startsWith('POST'))).toEqual([]);
  await boris.client.post(`/chats/${chatId}/leave`);
  // With Boris gone Anna is the last one inside, and Clara still has no keys. The same call that
  // gave true a moment ago must now give false.
  expect(await anna.transport.admitBeforeLeaving(chatId)).toBe(false);
});

test('what is unsent in a lost chat holds up no other one', async () => {
  const lost = await world.createGroup([boris, anna]);
  const kept = await world.createGroup([anna, boris]);
  await anna.read(lost);
  const messageId = crypto.randomUUID();
  // The outbox item and the send share `messageId`, so what happens to the message can be followed
  // in both places.
  await anna.run('outbox_put', {
    item: {
      id: messageId,
      clientEventId: crypto.randomUUID(),
      route: `chat:${lost}`,
      text: 'не успела',
      sourceText: 'не успела',
      contentFormat: 'plain',
      createdAt: new Date().toISOString(),
    },
  });
  // The 503 makes the send fail after it has begun, and then Anna is removed, so that it can't be
  // finished in this chat any more.
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 503 });
  await expect(anna.transport.send(lost, 'не успела', { messageId })).rejects.toThrow('503');
  await boris.client.delete(`/chats/${lost}/participants/${anna.userId}`);

  await anna.transport.send(kept, 'здесь всё хорошо');
  expect(await boris.read(kept)).toEqual(['здесь всё хорошо']);
  // The send that was under way has been given up, or it would stand before those of other chats.
  // The text itself is kept in the outbox for its writer, but sending it to the lost chat again is
  // refused.
  expect(await anna.run('pending_send')).toEqual({ pending: null });
  expect((await anna.run('outbox_list'))['items']).toMatchObject([{ id: messageId, text: 'не успела' }]);
  await expect(anna.transport.send(lost, 'не успела', { messageId })).rejects.toThrow();
});

test('an unsaved draft of a lost chat holds up no other one', async () => {
  const lost = await world.createGroup([boris, anna]);
  const kept = await world.createGroup([anna, boris]);
  await anna.read(lost);
  await anna.selfGroup.syncSelf();
  world.service.faults!.add({ method: 'PUT', path: '/draft$', status: 503 });
  const draft = { ...emptyDraftValue(), text: 'не дописала' };
  await expect(anna.selfGroup.write(lost, 0, crypto.randomUUID(), draft)).rejects.toThrow('503');
  await boris.client.delete(`/chats/${lost}/participants/${anna.userId}`);

  await anna.transport.send(kept, 'здесь всё хорошо');
  expect(await boris.read(kept)).toEqual(['здесь всё хорошо']);
  // A draft that can't be saved any more must not make this fail: a rejection here would fail the
  // test.
  await anna.selfGroup.syncSelf();
});

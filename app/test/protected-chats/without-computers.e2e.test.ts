/*
 * Checks against a real service what becomes of messages and forwarded copies when a member has no
 * trusted computer, has not registered one yet, or when the chat is too busy to take them. A chat
 * with another reader goes on, one without any reader rejects the send. A forward that was
 * rejected must leave nothing that goes out later by itself, while a repeated try may still
 * succeed. The world is shared, so tests make their own accounts and chats and clear long-lasting
 * faults before they look at what arrived.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { enrollmentParticipantWaiting, groupRekeyWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { begin, compareCodes, maintain, resetAccount, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;

beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

test('a group goes on while a member has no trusted computer, and lets the next one in', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const oleg = await begin(world, 'Олег');
  const chatId = await world.createGroup([anna, boris, oleg.device]);
  await anna.transport.send(chatId, 'все здесь');
  expect(await oleg.device.read(chatId)).toEqual(['все здесь']);

  // Oleg stays a participant of the group but has no device left that could read. Boris still can,
  // so Anna's next message must not wait.
  await trustOf(oleg.device).revokeDevice((await oleg.device.transport.identity()).id);
  await anna.transport.send(chatId, 'дальше без Олега');
  await boris.transport.send(chatId, 'да');
  expect(await anna.read(chatId)).toEqual(['все здесь', 'дальше без Олега', 'да']);

  const next = await signIn(world, oleg.device);
  // Signing in alone does not make the new device trusted. Restoring with the code does, and only
  // then can the group let it in.
  await trustOf(next).restore(oleg.code);
  // Anna's maintenance lets the new device in, so that Boris's next message already reaches it.
  await maintain(anna);
  await boris.transport.send(chatId, 'снова с Олегом');
  expect((await next.read(chatId)).at(-1)).toBe('снова с Олегом');
});

test('a group begins while a member has no trusted computer', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const oleg = await begin(world, 'Олег');
  // Here the device is gone before the group exists, so the group is created without any keys for
  // Oleg.
  await trustOf(oleg.device).revokeDevice((await oleg.device.transport.identity()).id);
  const chatId = await world.createGroup([anna, boris, oleg.device]);
  await anna.transport.send(chatId, 'начинаем без Олега');
  expect(await boris.read(chatId)).toEqual(['начинаем без Олега']);

  const next = await signIn(world, oleg.device);
  await trustOf(next).restore(oleg.code);
  // Boris did not create the group, yet his maintenance can let the new device in as well.
  await maintain(boris);
  await anna.transport.send(chatId, 'теперь с Олегом');
  // The whole list is compared: what was written before the device came in is not shown to it.
  expect(await next.read(chatId)).toEqual(['теперь с Олегом']);
});

test.each(['a chat of two', 'a group'])(
  '%s says that it waits for whoever has lost the only computer',
  async (kind) => {
    const anna = await world.register('Анна');
    const oleg = await begin(world, 'Олег');
    // Brings both kinds into the same shape, since createGroup returns the bare id and beginDirect
    // an object with it.
    const { chatId } =
      kind === 'a group'
        ? { chatId: await world.createGroup([anna, oleg.device]) }
        : await anna.transport.beginDirect(oleg.device.userId, 'привет');
    const messageId = await anna.transport.send(chatId, 'код 4711');
    await trustOf(oleg.device).revokeDevice((await oleg.device.transport.identity()).id);
    await expect(anna.transport.send(chatId, 'ты где?')).rejects.toThrow(enrollmentParticipantWaiting);
    // Deleting also has to reach a reader, so it is rejected like a new message and does not seem
    // to succeed.
    await expect(anna.transport.action(chatId, 'delete', messageId)).rejects.toThrow(
      enrollmentParticipantWaiting,
    );

    const next = await signIn(world, oleg.device);
    await trustOf(next).restore(oleg.code);
    // Nobody maintains the chat after the new device is restored, so the send itself has to let it
    // in.
    await anna.transport.send(chatId, 'ты где?');
    expect((await next.read(chatId)).at(-1)).toBe('ты где?');
  },
);

test('what is written to somebody who has only just registered waits for their first device', async () => {
  const anna = await world.register('Анна');
  // Unlike world.register, this leaves the account without a device and without keys, as right
  // after signing up.
  const nina = world.install(await TestClient.register(world.service.origin, 'Нина'));
  const chatId = await world.createGroup([anna, nina]);
  await expect(anna.transport.send(chatId, 'добро пожаловать')).rejects.toThrow(enrollmentParticipantWaiting);
  // The device comes first, since the keys are offered for it. world.register keeps the same
  // order.
  await nina.transport.registerFirstDevice();
  await nina.transport.ensureKeyPackage();
  await anna.transport.resumeEnrollment(chatId);
  await anna.transport.send(chatId, 'добро пожаловать');
  expect(await nina.read(chatId)).toEqual(['добро пожаловать']);
});

test('files that could not be forwarded to a chat without readers do not turn up there later', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const nina = world.install(await TestClient.register(world.service.origin, 'Нина'));
  const [sourceId, targetId] = [
    await world.createGroup([anna, boris]),
    await world.createGroup([anna, nina]),
  ];
  const items = [{ file: new File(['Итого: 100'], 'Смета.txt'), displayMode: 'file' as const }];
  const messageId = await anna.transport.sendAttachments(sourceId, 'смета', items);
  // Both attempts use one id, so they count as the same copy. The second must still work after the
  // first was given up.
  const copyId = crypto.randomUUID();
  const forward = () => anna.transport.forward(sourceId, messageId, targetId, {}, copyId);
  await expect(forward()).rejects.toThrow(enrollmentParticipantWaiting);
  // A text that waits may be kept for later, but a rejected forward must not be, because the user
  // was told that it failed.
  expect(await anna.transport.unsentMessages(targetId)).toEqual([]);
  await nina.transport.registerFirstDevice();
  await nina.transport.ensureKeyPackage();
  await anna.transport.resumeEnrollment(targetId);
  // Gives anything left over the chance to go out, so that the empty list below means something.
  await maintain(anna);
  expect(await nina.read(targetId)).toEqual([]);
  await forward();
  expect(await nina.read(targetId)).toEqual(['смета']);
});

test('a message can be forwarded to a group that nobody has opened since the others got their first device', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const nina = world.install(await TestClient.register(world.service.origin, 'Нина'));
  const [sourceId, targetId] = [
    await world.createGroup([anna, boris]),
    await world.createGroup([anna, nina]),
  ];
  const messageId = await anna.transport.send(sourceId, 'адрес');
  await nina.transport.registerFirstDevice();
  await nina.transport.ensureKeyPackage();
  // Neither resumeEnrollment nor maintenance runs before this, so the forward has to let Nina in
  // by itself.
  await anna.transport.forward(sourceId, messageId, targetId, {});
  expect(await nina.read(targetId)).toEqual(['адрес']);
});

test('what is forwarded to a new chat comes after its first message, also if another computer sets it up', async () => {
  const [anna, boris, vera] = await world.registerAll('Анна', 'Борис', 'Вера');
  const sourceId = await world.createGroup([anna, boris]);
  const messageId = await anna.transport.send(sourceId, 'адрес');
  // The conflict stops Anna from setting up the new chat, so her first message stays unsent while
  // the chat already exists.
  world.service.faults!.add({ method: 'POST', path: '/enrollment/claim$', status: 409 });
  // The promise is rejected, but the error carries the chatId too, so it can be taken apart like a
  // result.
  const { chatId } = await anna.transport.beginDirect(vera.userId, 'сейчас пришлю').catch((error) => error);
  // Vera's computer sets the chat up instead. Anna still holds the first message and has to send
  // it before the forwarded one.
  await vera.transport.resumeEnrollment(chatId);
  await anna.transport.forward(sourceId, messageId, chatId, {});
  expect(await vera.read(chatId)).toEqual(['сейчас пришлю', 'адрес']);
});

test('what is forwarded to a new chat comes after its first message, also on a bad line', async () => {
  const [anna, boris, vera] = await world.registerAll('Анна', 'Борис', 'Вера');
  const sourceId = await world.createGroup([anna, boris]);
  const messageId = await anna.transport.send(sourceId, 'адрес');
  const faults = world.service.faults!;
  faults.add({ method: 'POST', path: '/enrollment/claim$', status: 409 });
  const { chatId } = await anna.transport.beginDirect(vera.userId, 'сейчас пришлю').catch((error) => error);
  await vera.transport.resumeEnrollment(chatId);
  const copyId = crypto.randomUUID();
  const forward = () => anna.transport.forward(sourceId, messageId, chatId, {}, copyId);
  faults.add({ method: 'GET', path: `${chatId}/rosters$`, status: 503 });
  // If the failed request for the rosters makes the first attempt fail, the second one repeats it
  // with the same id, so the text cannot arrive twice.
  await forward().catch(forward);
  await anna.transport.resumeEnrollment(chatId, 'first message');
  expect(await vera.read(chatId)).toEqual(['сейчас пришлю', 'адрес']);
});

test('a text that could not be forwarded to a busy chat does not turn up there later', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const [sourceId, targetId] = [
    await world.createGroup([anna, boris]),
    await world.createGroup([anna, boris]),
  ];
  const messageId = await anna.transport.send(sourceId, 'тайна');
  const faults = world.service.faults!;
  // So many conflicts outlast the client's own attempts, and the forward ends with an error
  // instead of succeeding late.
  faults.add({ method: 'POST', path: `${targetId}/events$`, status: 409, times: 1_000 });
  await expect(anna.transport.forward(sourceId, messageId, targetId, {})).rejects.toThrow(groupRekeyWaiting);
  // Copies a text that comes from no protected chat, which must be given up in the same way.
  const copy = anna.transport.sendCopy(targetId, crypto.randomUUID(), 'из обычного чата', {});
  await expect(copy).rejects.toThrow(groupRekeyWaiting);
  // The way has to be free before the maintenance, or a text left over would be held back by the
  // faults and the test would not notice it.
  faults.clear();
  await maintain(anna);
  expect(await boris.read(targetId)).toEqual([]);
});

test.each(['texts', 'files'])(
  '%s that could not be forwarded to a busy chat stay away though the service does not answer the cancellation',
  async (kind) => {
    const [anna, boris] = await world.registerAll('Анна', 'Борис');
    const targetId = await world.createGroup([anna, boris]);
    const items = [{ file: new File(['Итого: 100'], 'Смета.txt'), displayMode: 'file' as const }];
    const faults = world.service.faults!;
    faults.add({ method: 'POST', path: `${targetId}/events$`, status: 409, times: 1_000 });
    // The client cannot learn from the service whether the copy was cancelled, so it has to keep
    // it back by itself.
    faults.add({ method: 'POST', path: `${targetId}/cancel$`, status: 503, times: 1_000 });
    const copyId = crypto.randomUUID();
    const copy = () => anna.transport.sendCopy(targetId, copyId, 'тайна', {}, kind === 'files' ? items : []);
    await expect(copy()).rejects.toThrow(groupRekeyWaiting);
    faults.clear();
    await maintain(anna);
    // Maintenance and sync both could send what was left over. Nothing may arrive until the user
    // repeats the copy.
    await anna.transport.sync(targetId);
    expect(await boris.read(targetId)).toEqual([]);
    // The same id is used again, and the text arrives exactly once.
    await copy();
    expect(await boris.read(targetId)).toEqual(['тайна']);
  },
);

test('a text that goes out while its forwarding is given up counts as forwarded', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const targetId = await world.createGroup([anna, boris]);
  const faults = world.service.faults!;
  faults.add({ method: 'POST', path: `${targetId}/events$`, status: 409, times: 1_000 });
  const { services } = anna;
  const { fetch } = services;
  // Catches the moment at which the client gives up. Before the cancellation reaches the service,
  // the faults end and a sync sends the text, so the cancellation comes too late.
  services.fetch = async (url, init) => {
    if (url.endsWith(`${targetId}/cancel`)) {
      // Has to come before the sync, or a cancellation sent during it would end up here again.
      services.fetch = fetch;
      faults.clear();
      await anna.transport.sync(targetId);
    }
    return fetch(url, init);
  };
  // Resolving is the point here: an error would tempt the user to send a text again that has
  // already arrived.
  await anna.transport.sendCopy(targetId, crypto.randomUUID(), 'привет', {});
  expect(await boris.read(targetId)).toEqual(['привет']);
});

test('files for somebody whose code has changed are not forwarded later, nor does a second try seem to succeed', async () => {
  const [anna, boris, vera] = await world.registerAll('Анна', 'Борис', 'Вера');
  const sourceId = await world.createGroup([anna, boris]);
  const { chatId } = await anna.transport.beginDirect(vera.userId, 'привет');
  const items = [{ file: new File(['Итого: 100'], 'Смета.txt'), displayMode: 'file' as const }];
  const messageId = await anna.transport.sendAttachments(sourceId, 'смета', items);
  // Vera gets a new identity, which Anna has not compared yet, so nothing may be sent to her.
  const renewed = await resetAccount(world, vera);
  const forward = () => anna.transport.forward(sourceId, messageId, chatId, {});
  await expect(forward()).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  // The second try must fail like the first, and not take the copy for one that is already on its
  // way.
  await expect(forward()).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  await compareCodes(anna, chatId, vera);
  await anna.transport.send(chatId, 'это снова ты?');
  // Only the new text arrives. Comparing the codes must not release the files that were refused
  // before.
  expect(await renewed.read(chatId)).toEqual(['это снова ты?']);
});

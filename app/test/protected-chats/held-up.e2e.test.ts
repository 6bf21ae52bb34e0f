/*
 * Plays what can hold up a message on its way: members who leave, restarts, refusals, cancelling
 * and account resets. interrupt runs a callback at a named step of Anna's work, stopAt holds a
 * step until it is told to go on, and anna.watch can let the installation die there, after which a
 * test waits for anna.death and restarts it. The installations live through the whole run while
 * each test makes a fresh chat, so what one test leaves pending on Anna's device could reach the
 * next. The group in otherId shows whether other chats still move.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { isGivenUp } from '../../renderer/e2ee/groups/sending';
import type { Installation } from './installation';
import { interrupt, stopAt } from './interrupt';
import { signIn, trustOf } from './trusted-devices';
import { World } from './world';

/**
 * interrupt sees a step with before or after in front, while anna.watch gets the bare name, as in
 * 'core.abort_send', so patterns can't be swapped between the two.
 */
const EVENT_POST = /^before POST .*\/events$/;

let world: World;
let anna: Installation;
let boris: Installation;
let clara: Installation;
/** Anna's and Clara's: what must go on whatever happens elsewhere. */
let otherId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  otherId = await world.createGroup([anna, clara]);
  await clara.read(otherId);
});
afterAll(() => world.close());

interface Note {
  say: () => Promise<string>;
  sayAgain: () => Promise<string>;
  messageId: string;
}

/** A message as the outbox keeps it, with the same ids at each try. */
function note(chatId: string, text: string): Note {
  // Drawn once per note, so calling say() twice repeats one and the same send instead of making a
  // second message.
  const [messageId, clientEventId] = [crypto.randomUUID(), crypto.randomUUID()];
  const { transport } = anna;
  const say = () => transport.send(chatId, text, { messageId, clientEventId });
  const sayAnew = (error: unknown) => {
    // Only a send that was given up gets a new event: messageId stays and clientEventId is left
    // out. Other errors go through to the caller.
    if (!isGivenUp(error)) throw error;
    return transport.send(chatId, text, { messageId });
  };
  return { messageId, say, sayAgain: () => say().catch(sayAnew) };
}

async function expectNothingHeld(): Promise<void> {
  expect(await anna.run('pending_send')).toEqual({ pending: null });
  expect(await anna.run('set_aside_chats')).toEqual({ chatIds: [] });
}

test('a message goes out although the only other member leaves meanwhile', async () => {
  const chatId = await world.createGroup([anna, boris]);
  interrupt(anna, EVENT_POST, () => boris.client.post(`/chats/${chatId}/leave`));
  const { say, messageId } = note(chatId, 'ты ещё здесь?');
  expect(await say()).toBe(messageId);
  expect(await anna.read(chatId)).toEqual(['ты ещё здесь?']);
  await expectNothingHeld();
});

test('what a restart found set aside after somebody has left keeps no other chat waiting', async () => {
  const chatId = await world.createGroup([anna, boris]);
  interrupt(anna, EVENT_POST, () => boris.client.post(`/chats/${chatId}/leave`));
  anna.watch = (step) => (step === 'core.abort_send' ? 'die after' : 'go on');
  // Not awaited, since the installation dies in the middle of it; anna.death is what tells that
  // this has happened.
  void note(chatId, 'отложено').say();
  await anna.death;
  anna.restart();
  // Anna writes elsewhere first, with the message still left over from before the restart. Nobody
  // calls say() again, so the last check shows that it went out by itself.
  await anna.transport.send(otherId, 'а здесь пишут');
  expect((await clara.read(otherId)).at(-1)).toBe('а здесь пишут');
  expect(await anna.read(chatId)).toEqual(['отложено']);
});

test('a message that always comes too late waits, and goes out when the others are quiet', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  let isBusy = true;
  let said = 0;
  const interfere = async () => {
    if (!isBusy) return;
    // Sets itself again before Boris writes, so that Anna's next attempt is overtaken as well,
    // until isBusy is false.
    interrupt(anna, EVENT_POST, interfere);
    await boris.transport.send(chatId, `раньше ${++said}`);
  };
  interrupt(anna, EVENT_POST, interfere);
  const { say } = note(chatId, 'наконец');
  const failure = await say().catch((error) => error);
  expect(isGroupMaterialPending(failure), `${failure}`).toBe(true);
  isBusy = false;
  await say();
  expect((await boris.read(chatId)).filter((text) => text === 'наконец')).toHaveLength(1);
});

test('what is cancelled while it is encrypted again does not arrive, or is said to have been accepted', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  // One round goes like this: Boris gets in before Anna's post, her core.abort_send starts the
  // cancelling, the post of that waits for renewed, and the chosen moment lets it go. Cancelling
  // and the second encryption thus meet at a known point.
  for (const moment of [
    /^before core\.prepare_deferred_send$/,
    /^after core\.prepare_deferred_send$/,
    /^after core\.ack_send$/,
  ]) {
    interrupt(anna, EVENT_POST, () => boris.transport.send(chatId, 'первый'));
    let cancelling: Promise<string> | undefined;
    let renew!: () => void;
    const renewed = new Promise<void>((resolve) => {
      renew = resolve;
    });
    interrupt(anna, /^after core\.abort_send$/, async () => {
      let reach!: () => void;
      const isAsked = new Promise<void>((resolve) => {
        reach = resolve;
      });
      interrupt(anna, /^before POST .*\/cancel$/, async () => {
        reach();
        await renewed;
      });
      cancelling = anna.open(CryptoTransport).cancelPending(chatId);
      // Holds the sending until the cancelling has come as far as its post; otherwise the moment
      // could pass before there was anything to release.
      await isAsked;
    });
    interrupt(anna, moment, async () => renew());
    const text = `передумала ${moment}`;
    const { say } = note(chatId, text);
    const sending = say().catch(() => {});
    await sending;
    const outcome = await cancelling;
    await say().catch(() => {});
    // Either outcome is right as long as it is true: accepted means that Boris has the text,
    // anything else that he hasn't, even after the repeated say(). The moment is part of the text,
    // so the rounds can't be mistaken for each other.
    expect((await boris.read(chatId)).includes(text), `${moment}: ${outcome}`).toBe(outcome === 'accepted');
    await expectNothingHeld();
  }
});

test('whoever sends what is cancelled at any moment of its delivery hears just that', async () => {
  const chatId = await world.createGroup([anna, boris]);
  for (const moment of [/^after core\.prepare_send$/, /^before core\.deferred_send_bind$/, EVENT_POST]) {
    interrupt(anna, moment, () => anna.open(CryptoTransport).cancelPending(chatId));
    await expect(note(chatId, 'нет').say(), `${moment}`).rejects.toThrow(/Отправка отменена/);
  }
  expect(await boris.read(chatId)).toEqual([]);
  await expectNothingHeld();
});

test('cancelling in one chat lets a file go up in another', async () => {
  const chatId = await world.createGroup([anna, boris]);
  world.service.faults!.add({ method: 'POST', path: `${chatId}/events$`, status: 503 });
  await expect(note(chatId, 'не надо').say()).rejects.toThrow('503');
  const file = new File(['содержимое'], 'заметка.txt');
  let outcome = '';
  // The upload can't go on before this callback ends. If cancelling had to wait for the upload in
  // the other chat, both would wait for ever.
  interrupt(anna, /^before PUT /, async () => {
    outcome = await anna.open(CryptoTransport).cancelPending(chatId);
  });
  await anna.transport.sendAttachments(otherId, 'файл', [{ file, displayMode: 'file' }]);
  expect(outcome).toBe('cancelled');
  expect(await boris.read(chatId)).toEqual([]);
  expect((await clara.read(otherId)).at(-1)).toBe('файл');
});

test('files that are taken back while others go up never follow them', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const send = (text: string, takenBack?: AbortSignal) => {
    const items = [{ file: new File([text], 'заметка.txt'), displayMode: 'file' as const }];
    return anna.transport.sendAttachments(chatId, text, items, {}, takenBack);
  };
  const upload = stopAt(anna, /^before PUT /);
  const first = send('первый');
  await upload.reached;
  const taken = new AbortController();
  const second = send('второй', taken.signal);
  // Comes before goOn, so the second send is called off while the upload of the first is still
  // stopped.
  taken.abort();
  upload.goOn();
  await expect(second).rejects.toThrow('прервана');
  await first;
  expect(await boris.read(chatId)).toEqual(['первый']);
});

test.each([403, 413])('a message refused with %i holds up nobody and can be repeated', async (status) => {
  const chatId = await world.createGroup([anna, boris]);
  world.service.faults!.add({ method: 'POST', path: '/events$', status });
  const { say, sayAgain } = note(chatId, 'можно?');
  await expect(say()).rejects.toThrow(String(status));
  await expectNothingHeld();
  await anna.transport.send(otherId, 'дальше');
  // The refused event is spent: repeating it with the same clientEventId is turned down.
  // sayAgain() gets past that with a new event for the same messageId, and its second call must
  // not add a second copy.
  await expect(say()).rejects.toThrow('SEND_CANCELLED');
  await sayAgain();
  await sayAgain();
  expect(await boris.read(chatId)).toEqual(['можно?']);
});

test('a message that the user has to decide on gives its place to others', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const { say, sayAgain, messageId } = note(chatId, 'стой');
  const item = {
    id: messageId,
    clientEventId: crypto.randomUUID(),
    route: `chat:${chatId}`,
    chatId,
    text: 'стой',
    sourceText: 'стой',
    contentFormat: 'plain',
    createdAt: new Date().toISOString(),
  };
  await anna.run('outbox_put', { item });
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 503 });
  await expect(say()).rejects.toThrow('503');
  await anna.run('outbox_patch', { id: messageId, patch: { state: 'error', retryable: false } });
  await anna.transport.send(otherId, 'мимо');
  expect((await clara.read(otherId)).at(-1)).toBe('мимо');
  expect(await boris.read(chatId)).toEqual([]);
  await anna.run('outbox_patch', { id: messageId, patch: { state: 'waiting' } });
  // The entry is waiting when the send begins and turns to error after core.deferred_send_read, so
  // one look at its state at the start wouldn't be enough.
  interrupt(anna, /^after core\.deferred_send_read$/, () =>
    anna.run('outbox_patch', { id: messageId, patch: { state: 'error', retryable: false } }),
  );
  // Stopped while it is on its way: it must not be called sent.
  await expect(sayAgain()).rejects.toThrow('Отправка отменена.');
  await anna.run('outbox_patch', { id: messageId, patch: { state: 'waiting' } });
  await sayAgain();
  expect(await boris.read(chatId)).toEqual(['стой']);
});

test('a first message that was cancelled is not sent when its chat is opened again', async () => {
  const dima = await world.register('Дима');
  const messageId = crypto.randomUUID();
  anna.watch = (step) => (step === 'core.prepare_send' ? 'die after' : 'go on');
  void anna.transport.beginDirect(dima.userId, 'ошибся', { messageId });
  await anna.death;
  anna.restart();
  world.service.faults!.clear();
  // beginDirect died before it could return the new chat, so the id has to come from the pending
  // send.
  const { pending } = await anna.run('pending_send');
  const { chatId } = pending;
  expect(await anna.transport.cancelPending(chatId)).toBe('cancelled');
  await anna.transport.resumeEnrollment(chatId);
  expect(await dima.read(chatId)).toEqual([]);
  // The copy kept for a chat's first message has to go too, or opening the chat could send it.
  expect(await anna.run('get_initial_send', { chatId })).toEqual({ initial: null });
});

test.each(['core.prepare_send', 'core.prepare_commit', 'the post'])(
  'somebody who resets the account after %s keeps no other chat waiting',
  async (step) => {
    const dora = await world.register('Дора');
    const { chatId } = await anna.transport.beginDirect(dora.userId, 'привет');
    await world.addDevice(dora);
    let isPrepared = false;
    anna.watch = (name) => {
      // Stays true once set. For 'the post' this lets earlier posts to /events pass and picks the
      // first one after core.prepare_send.
      isPrepared ||= name === 'core.prepare_send';
      const isPost = step === 'the post' && isPrepared && /^POST .*\/events$/.test(name);
      return name === step || isPost ? 'die after' : 'go on';
    };
    void note(chatId, 'это ты?').say();
    await anna.death;
    const renewed = await signIn(world, dora);
    await trustOf(renewed).prepareAccountReset(PASSWORD);
    await trustOf(renewed).completeAccountReset();
    anna.restart();
    await anna.transport.send(otherId, `после ${step}`);
    expect((await clara.read(otherId)).at(-1)).toBe(`после ${step}`);
    expect(await anna.run('pending_send')).toEqual({ pending: null });

    const [state] = await anna.transport.contactStates(chatId);
    await anna.transport.continueUnverified(chatId, dora.userId, state!.payload!);
    const texts = (await anna.transport.history(chatId)).map(({ textSource }) => textSource);
    // When Anna died after the post, the message had reached the service and stays in the history.
    // In the other two rows it hadn't been posted, so 'привет' stands alone.
    expect(texts).toEqual(step === 'the post' ? ['привет', 'это ты?'] : ['привет']);
  },
);

/*
 * Breaks the application, the network and the disk in the middle of sending, and checks that
 * messages, files and reactions arrive once or not at all, and that one broken chat doesn't block
 * another. Faults come from three places: a device's watch, which ends the application at a chosen
 * step, the service's fault list, and replaced crypto calls. The first test creates the chat that
 * several later ones go on writing to, so their expected histories build on each other and the
 * order matters.
 */
import type { PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { compose } from './retry-until-ready';
import { trustOf } from './trusted-devices';
import { World } from './world';

/** Steps that change something: in the protected store or on the service. */
const CHANGES =
  /^(?:POST|PUT) |^core\.(?:prepare|ack|abort|create|join|receive|apply|save|clear|attachment|deferred_send_bind)/;

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
afterAll(() => world.close());

/**
 * Compares whole lists, so a doubled message fails just as a lost one does, and both sides must
 * have the same order.
 */
async function expectTexts(expected: string[]): Promise<void> {
  const [own, other] = await Promise.all([anna.read(chatId), boris.read(chatId)]);
  expect(own).toEqual(expected);
  expect(other).toEqual(expected);
}

test('an application that dies after every step of a first message sends it once', async () => {
  // Chosen outside the repeated function, so every attempt after a death names the same message.
  // An id made inside would turn each attempt into a message of its own.
  const messageId = crypto.randomUUID();
  const { result, deaths } = await surviveDeaths(anna, CHANGES, () =>
    anna.transport.beginDirect(boris.userId, 'привет', { messageId }),
  );
  // Makes sure that deaths really happened at these decisive steps. Other steps may appear in the
  // list too, and their order is left open.
  expect(deaths).toEqual(
    expect.arrayContaining([
      'core.create_group',
      'POST /crypto/chats/:id/events',
      'core.ack_commit',
      'core.ack_send',
    ]),
  );
  chatId = result.chatId;
  await surviveDeaths(boris, CHANGES, () => boris.read(chatId));
  await expectTexts(['привет']);
});

test('a file and a reaction arrive once, whatever dies on the way', async () => {
  const file = new File(['содержимое'], 'заметка.txt', { type: 'text/plain' });
  const messageId = crypto.randomUUID();
  const { deaths } = await surviveDeaths(boris, CHANGES, () =>
    boris.transport.sendAttachments(chatId, 'файл', [{ file, displayMode: 'file' }], { messageId }),
  );
  expect(deaths).toContain('PUT /crypto/chats/:id/attachments/:id');
  // A repeated "toggle" would take the reaction back. Each attempt therefore reads the history
  // first and stops if the reaction from an interrupted attempt is already there.
  await surviveDeaths(anna, /^core\.ack_send$/, async () => {
    const [target] = (await anna.transport.history(chatId)).filter((one) => one.messageId === messageId);
    if (target?.reactionUsers?.['👍']) return;
    await anna.transport.action(chatId, 'reaction', messageId, { emoji: '👍', operation: 'toggle' });
  });
  await expectTexts(['привет', 'файл']);
  expect((await boris.transport.history(chatId)).at(-1)).toMatchObject({
    reactionUsers: { '👍': [anna.userId] },
    attachments: [{ originalName: 'заметка.txt' }],
  });
});

test('lost answers neither lose nor double a message', async () => {
  const faults = world.service.faults!;
  const say = (device: Installation, text: string) => compose(device, chatId, text)();
  faults.add({ method: 'POST', path: '/events$', dropAnswer: true, times: 2 });
  faults.add({ method: 'GET', path: '/(?:rosters|state|events)$', dropAnswer: true, times: 3 });
  faults.add({ method: 'POST', path: '/events$', status: 503 });
  await say(anna, 'раз');
  await say(boris, 'два');
  // Both write at once, so either message may come first. Sorting a slice leaves the history
  // itself as it was, and expectTexts then demands that Boris has the same order as Anna.
  await Promise.all([say(anna, 'три'), say(boris, 'четыре')]);
  const history = await anna.read(chatId);
  expect(history.slice(0, 4)).toEqual(['привет', 'файл', 'раз', 'два']);
  expect(history.slice(4).sort()).toEqual(['три', 'четыре']);
  await expectTexts(history);
});

test('a message is announced also after the socket was cut, and only this device can word the notice', async () => {
  const { client, transport } = boris;
  await client.connect();
  await fetch(`${world.service.origin}/faults/cut-connections`, { method: 'POST' });
  await client.next('realtime:ready');
  await anna.transport.send(chatId, 'ты здесь?');
  const { sequence } = await client.next('mls:event');
  const notice = { title: 'Nadri', chatId, kind: 'message' };
  // The last argument decides whether the notice may carry the message's text. With false the same
  // event gets a general wording, but still names the chat and the kind.
  expect(await transport.notification(chatId, sequence as number, true)).toMatchObject({
    ...notice,
    body: 'ты здесь?',
  });
  expect(await transport.notification(chatId, sequence as number, false)).toMatchObject({
    ...notice,
    body: 'Новое сообщение',
  });
  // Nobody is told of what they wrote themselves.
  expect(await anna.transport.notification(chatId, sequence as number, true)).toBeUndefined();
});

test('a chat counts as joined although the keys for further ones can not be published', async () => {
  const groupId = await world.createGroup([anna, boris]);
  // Makes publishing new key packages fail while Boris joins. The join has to be reported anyway,
  // since it doesn't depend on keys for later chats.
  world.service.faults!.add({ method: 'POST', path: '/key-packages$', status: 503 });
  expect((await trustOf(boris).joinAvailableWelcomes()).joined).toContain(groupId);
});

test('a message on its way into a lost chat keeps no new chat from opening', async () => {
  const clara = await world.register('Клара');
  const groupId = await world.createGroup([anna, boris]);
  await boris.read(groupId);
  // Leaves a prepared message in Boris's store. He then leaves the group through the bare client,
  // so the restarted application finds a message for a chat that it is no longer in, and has to
  // open a new chat regardless.
  boris.watch = (step) => (step === 'core.prepare_send' ? 'die after' : 'go on');
  void boris.transport.send(groupId, 'не успел');
  await boris.death;
  await boris.client.post(`/chats/${groupId}/leave`);
  boris.restart();
  const opened = await boris.transport.beginDirect(clara.userId, 'привет');
  expect(await clara.read(opened.chatId)).toEqual(['привет']);
  expect(await anna.read(groupId)).toEqual([]);
});

test('a file whose application died on the way goes out at the start, and holds up none in other chats', async () => {
  const [first, second] = [await world.createGroup([anna, boris]), await world.createGroup([anna, boris])];
  const sendFile = (groupId: string, text: string) => {
    const file = new File([text], 'заметка.txt', { type: 'text/plain' });
    return anna.transport.sendAttachments(groupId, text, [{ file, displayMode: 'file' }]);
  };
  // The application dies before the upload request goes out, so the file is left waiting in the
  // store and the service has none of it.
  anna.watch = (step) => (/^PUT .*attachments/.test(step) ? 'die before' : 'go on');
  // The send breaks off with the application. Its rejection is caught here, or it would surface as
  // an unhandled one and fail the run.
  sendFile(first, 'прерван').catch(() => {});
  await anna.death;
  anna.restart();
  // Nobody sends the first file again by hand: starting up has to do it, before the second chat is
  // used.
  await trustOf(anna).initialize();
  await sendFile(second, 'следующий');
  expect(await boris.read(first)).toEqual(['прерван']);
  expect(await boris.read(second)).toEqual(['следующий']);
});

test.each(['other', 'the same'])(
  'files that the disk has lost before they were up give way to %s ones',
  async (next) => {
    const groupId = await world.createGroup([anna, boris]);
    const sendFile = (text: string, messageId: string) => {
      const file = new File([text], 'заметка.txt', { type: 'text/plain' });
      const items = [{ file, displayMode: 'file' as const }];
      return anna.transport.sendAttachments(groupId, text, items, { messageId });
    };
    const lostId = crypto.randomUUID();
    anna.watch = (step) => (/^PUT .*attachments/.test(step) ? 'die before' : 'go on');
    sendFile('первый', lostId).catch(() => {});
    await anna.death;
    anna.restart();
    // Remembers the interrupted upload by its clientEventId, so the replaced crypto call below
    // spoils this one and passes other uploads through unchanged.
    const { pending: lost } = await anna.run('attachment_upload_get', { chatId: groupId });
    const { invokeCrypto } = anna.runtime;
    anna.runtime.invokeCrypto = async (...request) => {
      const answer = await invokeCrypto(...request);
      const { pending } = answer as { pending?: PendingAttachmentUpload };
      if (pending?.clientEventId === lost.clientEventId) {
        for (const object of pending?.objects ?? []) object.ciphertext = '';
      }
      return answer;
    };

    // Reading the history doesn't throw because of the lost file; the failure is returned beside
    // it.
    const { failure } = await anna.transport.history(groupId);
    expect(String(failure)).toContain('утеряны');
    // With "the same", the new file reuses the message id of the lost one. In both cases just the
    // second text may arrive, and no upload may be left behind.
    await sendFile('второй', next === 'other' ? crypto.randomUUID() : lostId);
    expect(await boris.read(groupId)).toEqual(['второй']);
    expect(await anna.run('attachment_uploads')).toEqual({ uploads: [] });
  },
);

/*
 * Devices are set back to an earlier state, as after restoring an old disk image, and must then go
 * on with chats, drafts and backups. What runs inside the callback of setBack is what the device
 * forgets, while the service and the other devices keep it. After that, goOn gives the devices
 * several turns of upkeep to mend themselves, and the tests then write and read on each side. Each
 * test has a world of its own and a clock that can be moved forward.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import type { Installation } from './installation';
import { interrupt } from './interrupt';
import { begin, maintain, protect, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;

beforeEach(async () => {
  // Only the clocks are faked, so timeouts still run in real time and requests can finish. The
  // faked time also moves on by itself.
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  // Tokens last 24 hours, far longer than the jumps in these tests, the largest of which is one
  // hour.
  world = await World.start({ accessTokenSeconds: 86_400 });
});
afterEach(async () => {
  await world.close();
  vi.useRealTimers();
});

const draft = (text: string) => ({ ...emptyDraftValue(), text });

/** The computer asks by codes for the history, and gets it. */
async function handOver(trusted: Installation, computer: Installation): Promise<void> {
  // The steps depend on each other: the fingerprint belongs to this request, finishAccepted needs
  // the accepted one, and only its confirmation code lets the computer take the history.
  const request = await trustOf(computer).createTransfer();
  const code = await trustOf(trusted).fingerprint(request);
  const accepted = await trustOf(trusted).decide(request, true, code);
  await trustOf(computer).initialize();
  const { confirmationCode } = await trustOf(trusted).finishAccepted(accepted);
  expect(await trustOf(computer).consumeTransfer(confirmationCode)).toEqual({ completed: true });
}

/** Both applications run for some minutes. */
async function goOn(...devices: Installation[]): Promise<void> {
  // Four rounds move the clock by four minutes. Several are needed because one device may wait for
  // what another does in its turn.
  for (let round = 0; round < 4; round++) {
    vi.advanceTimersByTime(60_000);
    for (const device of devices) {
      // A failure is swallowed, since a device that was set back may fail in one round and recover
      // in a later one. The tests check the outcome afterwards.
      await device.selfGroup.syncSelf().catch(() => {});
      await maintain(device).catch(() => {});
    }
  }
}

test('a computer that was set back to an earlier state lacks nothing that was written since, by its user and others', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  await protect(anna);
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'начало');
  await maintain(anna);
  // The same id is used for both sendings. The second must be recognised as the same message, so
  // "потом" appears once in the history.
  const messageId = crypto.randomUUID();
  await world.setBack([anna], async () => {
    await anna.transport.send(chatId, 'потом', { messageId });
    await boris.transport.send(chatId, 'ответ');
    await anna.read(chatId);
  });
  // It still waited to be sent in the earlier state.
  await anna.transport.send(chatId, 'потом', { messageId });
  // Boris writes before Anna has read anything, so she must catch up on the forgotten messages and
  // the new one together.
  await boris.transport.send(chatId, 'ты где?');
  expect(await anna.read(chatId)).toEqual(['начало', 'потом', 'ответ', 'ты где?']);
  for (const text of ['здесь', 'и пишу']) await anna.transport.send(chatId, text);
  expect(await boris.read(chatId)).toEqual(['начало', 'потом', 'ответ', 'ты где?', 'здесь', 'и пишу']);
});

test('a computer that was set back to an earlier state goes on in the chats whose keys it has changed since', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  await protect(anna);
  const phone = await world.addDevice(anna);
  await trustOf(phone).initialize();
  const chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'начало');
  // Anna has a second turn after the phone, to take up what the phone did in between.
  for (const device of [anna, phone, anna]) await device.selfGroup.syncSelf();
  await maintain(anna);

  await world.setBack([anna], async () => {
    await anna.transport.send(chatId, 'потом');
    // The keys of the chat move on while Anna's state is about to go back, so afterwards she holds
    // keys that the others have left behind.
    await anna.transport.updateLeaf(chatId);
    await anna.selfGroup.write(chatId, 0, crypto.randomUUID(), draft('мысль'));
  });

  await goOn(anna, boris, phone);
  await boris.transport.send(chatId, 'как дела?');
  await anna.transport.send(chatId, 'снова здесь');
  // What it had forgotten comes with the backup of the phone.
  for (const device of [anna, boris])
    expect(await device.read(chatId)).toEqual(['начало', 'потом', 'как дела?', 'снова здесь']);
  // The revision is taken from the phone, which has not been set back. Anna's write on top of it
  // succeeds only if she has caught up with the drafts.
  const { revision } = (await phone.selfGroup.read(chatId)).state;
  await anna.selfGroup.write(chatId, revision, crypto.randomUUID(), draft('другая'));
  expect((await phone.selfGroup.read(chatId)).value).toEqual(draft('другая'));
  await expect(trustOf(anna).flush()).resolves.toBeDefined();
});

test('a computer that was set back to before its history came gets it once more', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const laptop = await signIn(world, anna);
  // The request exists before the state is kept, so the laptop goes back to a point where it has
  // asked but received nothing.
  await trustOf(laptop).createTransfer();
  // The history comes within the forgotten time, and the trusted device knows it was handed over.
  // The second call must work all the same, and handOver itself checks that it completes.
  await world.setBack([laptop], () => handOver(anna, laptop));
  await handOver(anna, laptop);
});

test.each([
  ['the only computer', false],
  ['both computers', true],
])('drafts and backups go on when %s of an account were set back', async (_, hasPhone) => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const chatId = await world.createGroup([anna, boris]);
  await protect(anna);
  const devices = [anna];
  if (hasPhone) {
    devices.push(await world.addDevice(anna));
    await trustOf(devices[1]!).initialize();
    for (const device of [anna, ...devices]) await device.selfGroup.syncSelf();
  }
  await anna.selfGroup.write(chatId, 0, crypto.randomUUID(), draft('начало'));
  await world.setBack(devices, async () => {
    // Each write names the revision it builds on: the first draft made revision 1, so the first
    // device writes on 1 and the phone on 2.
    for (const [index, device] of devices.entries())
      await device.selfGroup.write(chatId, index + 1, crypto.randomUUID(), draft('мысль'));
  });

  await goOn(...devices);
  for (const device of devices) {
    await expect(trustOf(device).flush()).resolves.toBeDefined();
    // Read anew for each device, because the write of the device before has raised the revision.
    const { revision } = (await device.selfGroup.read(chatId)).state;
    await device.selfGroup.write(chatId, revision, crypto.randomUUID(), draft('другая'));
    for (const reader of devices)
      expect((await reader.selfGroup.read(chatId)).value).toEqual(draft('другая'));
  }
});

test('a chat goes on though the computers of both were set back to before they renewed their keys', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'начало');
  expect(await boris.read(chatId)).toEqual(['начало']);
  await world.setBack([anna, boris], async () => {
    // Both renew their keys and both forget it, so no device is left that holds the current state
    // of the chat.
    for (const device of [anna, boris]) await device.transport.updateLeaf(chatId);
  });
  await goOn(anna, boris);
  // Both send the same text, so it must appear twice: one message from each side, neither lost.
  for (const device of [anna, boris]) await device.transport.send(chatId, 'снова здесь');
  for (const device of [anna, boris])
    expect(await device.read(chatId)).toEqual(['начало', 'снова здесь', 'снова здесь']);
});

/** Of what the device encrypts: the group, its epoch, and how many messages it had written there before. */
function noteKeys(device: Installation): string[] {
  const keys: string[] = [];
  const { invokeCrypto } = device.runtime;
  device.runtime.invokeCrypto = async (userId, op, input) => {
    const isSend = op === 'prepare_send';
    // The place is read before the call, since sending itself raises the count. A result such as
    // "g 3 0" means that nothing had been written yet in epoch 3 of group g.
    const place = isSend ? await device.run('get_checkpoint', { chatId: input!['chatId'] }) : {};
    const answer = await invokeCrypto(userId, op, input);
    // Noted only after the call has succeeded; a failed one throws before this line and leaves no
    // key in the list.
    if (isSend) keys.push([place['groupId'], place['epoch'], place['applicationCount']].join(' '));
    return answer;
  };
  return keys;
}

test('no key encrypts two drafts though the only computer of an account was set back to before the first one', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const chatId = await world.createGroup([anna, boris]);
  await protect(anna);
  await anna.selfGroup.syncSelf();
  let before: string[] = [];
  await world.setBack([anna], async () => {
    // Starts noting inside the callback, so the list holds the places used in the time that the
    // device forgets.
    before = noteKeys(anna);
    await anna.selfGroup.write(chatId, 0, crypto.randomUUID(), draft('тайна'));
  });
  const after = noteKeys(anna);
  await goOn(anna);
  const { revision } = (await anna.selfGroup.read(chatId)).state;
  await anna.selfGroup.write(chatId, revision, crypto.randomUUID(), draft('другая'));
  // Both lists must hold something, or the comparison below would pass without having compared
  // anything.
  expect(before).not.toEqual([]);
  expect(after).not.toEqual([]);
  // Drafts from before and after may not share a group, epoch and count, for the same place would
  // mean the same key for two different texts.
  expect(after.filter((key) => before.includes(key))).toEqual([]);
});

test('a first message can be read on a computer that has forgotten the keys that it had published since', async () => {
  const [boris, clara, dmitri] = await world.registerAll('Борис', 'Клара', 'Дмитрий');
  await goOn(boris);
  await world.setBack([boris], async () => {
    // An hour passes before the first message, and the turns that follow let Boris publish new
    // keys. Going back then takes away his own part of them, while the service still has what he
    // published.
    vi.advanceTimersByTime(3_600_000);
    const { chatId } = await dmitri.transport.beginDirect(boris.userId, 'добрый день');
    await goOn(boris);
    await boris.read(chatId);
  });
  await goOn(boris);
  // They take as many keys as are in store.
  for (let groups = 0; groups < 8; groups++) await world.createGroup([dmitri, boris]);
  await goOn(boris);
  // Clara's first message comes after the eight groups have used up keys, so it can be opened only
  // if Boris holds the one it was made for.
  const { chatId } = await clara.transport.beginDirect(boris.userId, 'Здравствуйте');
  await goOn(boris, clara);
  await boris.transport.send(chatId, 'да');
  expect(await boris.read(chatId)).toEqual(['Здравствуйте', 'да']);
});

test('a group goes on whose founder has left before the others, who were set back, could open their welcomes', async () => {
  const [anna, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  let chatId = '';
  await world.setBack([boris, clara], async () => {
    // The keys are published within the forgotten time and the group is made right after. Once set
    // back, Boris and Clara can no longer open welcomes made for those keys.
    for (const device of [boris, clara]) await device.transport.publishKeyPackage();
    chatId = await world.createGroup([anna, boris, clara]);
  });
  const path = `/chats/${chatId}`;
  // Boris takes over the ownership before Anna goes. With her leaves the only member whose
  // computer was not set back.
  await anna.client.post(`${path}/transfer-ownership`, { newOwnerUserId: boris.userId, confirmed: true });
  expect((await anna.client.post(`${path}/leave`, {})).status).toBe(200);
  // Eight rounds in all, as Boris and Clara have to get the group going between themselves.
  for (let times = 0; times < 2; times++) await goOn(boris, clara);
  await boris.transport.send(chatId, 'и что теперь?');
  expect(await clara.read(chatId)).toEqual(['и что теперь?']);
});

test('whoever has just been let into the new group does not give it up for one of their own', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'начало');
  await boris.read(chatId);
  await goOn(anna, boris);
  await world.setBack([anna, boris], async () => {
    for (const device of [anna, boris]) await device.transport.updateLeaf(chatId);
  });
  // Both take turns a minute apart, with the upkeep of groups alone, so that the lost chat is
  // under repair on both sides before the interruption.
  for (const device of [anna, boris, anna, boris]) {
    vi.advanceTimersByTime(60_000);
    await trustOf(device).maintainGroups();
  }
  // Runs once Boris has the answer to this request but has not yet acted on it. Meanwhile Anna
  // goes on, Boris loads the history, and she sends a message, so he decides on an answer that is
  // already out of date.
  interrupt(boris, /^after GET .*welcome-refreshes/, async () => {
    await goOn(anna);
    await boris.transport.history(chatId);
    await anna.transport.send(chatId, 'важное');
  });
  await trustOf(boris).resumeLostGroups();
  await goOn(boris, anna);
  await boris.transport.send(chatId, 'и я');
  // Had Boris replaced the group by one of his own, "важное" could be lost to him; it must stand
  // between the old text and his own.
  expect(await boris.read(chatId)).toEqual(['начало', 'важное', 'и я']);
});

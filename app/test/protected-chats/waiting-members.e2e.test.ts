/*
 * Runs a real local service with several installations in one process and checks what happens to
 * sending while a member's device waits to be let into a group. Many tests begin with a member
 * whose disk was set back, then make the request for keys fail, once through a service fault or
 * for good through a replaced fetch. Time is moved by hand through a stubbed performance.now, so
 * that waits of minutes or hours pass at once. All tests share one world, so each registers its
 * own people and creates its own chat.
 */
import { enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { World } from './world';

interface Chat {
  chat: object;
}

let world: World;
beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());
// Puts the real performance.now back after a test that stopped it, or the next test would begin
// with a frozen clock. Service faults and replaced fetch functions are not spies, so this leaves
// them as they are.
afterEach(() => {
  vi.restoreAllMocks();
});

/** Boris counts as a member, but his computer was set back to an earlier state and waits to be let in again. */
async function beginWithoutBoris(...others: Installation[]) {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const chatId = await world.createGroup([anna, boris, ...others]);
  const messageId = await anna.transport.send(chatId, 'начало');
  // Boris has to be inside before his disk is copied, so that the copy holds a working state of
  // this group.
  await boris.read(chatId);
  // The disk is copied, the leaf is updated, and the old disk comes back. The service then knows
  // of a change that his own store has lost.
  await world.setBack([boris], () => boris.transport.updateLeaf(chatId));
  // The restarted installation has to look at the chat once to meet the state it has lost, before
  // a test goes on.
  await boris.transport.history(chatId);
  return { anna, boris, chatId, messageId };
}

/** Nobody can let the device in until it is opened again. */
async function forgetKeys({ transport }: Installation): Promise<void> {
  const { id } = await transport.identity();
  // The rows go straight from the service's database, so the device is not told. Tests that need
  // it back call ensureKeyPackage, which offers new keys.
  world.service.service.database.run('DELETE FROM keyPackages WHERE deviceId = ?', id);
}

/**
 * The first argument is whose keys are refused, the second is who asks for them. Other
 * installations still get the keys.
 */
async function denyKeysOf({ transport }: Installation, { services }: Installation): Promise<void> {
  const { id } = await transport.identity();
  // Wraps whatever fetch is in place now, so that calls add up: after refusing Boris and then
  // Dmitri, both stay refused.
  const { fetch } = services;
  services.fetch = async (url, init) =>
    url.endsWith('/key-packages/consume') && String(init?.body).includes(id)
      ? Response.json({}, { status: 500 })
      : fetch(url, init);
}

/**
 * Unlike a replaced fetch, this hits whichever installation asks the service for keys next, so add
 * it right before the send that should fail.
 */
const failOnce = (status: number) =>
  world.service.faults!.add({ method: 'POST', path: 'key-packages/consume$', status });

/**
 * This only makes the user a participant at the service. Their keys are fetched later, when
 * somebody inside sends or maintains the group, which is where the tests let it fail.
 */
const invite = ({ client }: Installation, chatId: string, { userId }: Installation) =>
  client.post(`/chats/${chatId}/participants`, { participantUserId: userId });

/** Returns how to move on to a later minute. */
function stopClock(): (minute: number) => void {
  // Minutes count from this moment and do not add up: goTo(1.1) and then goTo(2.2) ends at start +
  // 132,000 ms. Only performance.now stands still; real timers go on.
  const start = performance.now();
  const clock = vi.spyOn(performance, 'now').mockReturnValue(start);
  return (minute) => clock.mockReturnValue(start + minute * 60_000);
}

async function leaveTo(heir: Installation, { client, transport }: Installation, chatId: string) {
  // This has to come first: once the last one inside has left, nobody there could let in those who
  // wait.
  expect(await transport.admitBeforeLeaving(chatId)).toBe(true);
  const ownership = { newOwnerUserId: heir.userId, confirmed: true };
  await client.post(`/chats/${chatId}/transfer-ownership`, ownership);
  await client.post(`/chats/${chatId}/leave`);
}

test('who asks to be let in again gets a message that is written before anybody has looked after the group', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  // Nothing maintains the group in between, so the send itself has to let Boris in.
  await anna.transport.send(chatId, 'важное');
  expect(await boris.read(chatId)).toEqual(['начало', 'важное']);
});

test('who asks to be let in again sees what has been edited meanwhile', async () => {
  const { anna, boris, chatId, messageId } = await beginWithoutBoris();
  // An edit has to let Boris in just as a new message does, or he would go on seeing the old text.
  await anna.transport.action(chatId, 'edit', messageId, { textSource: 'конец', contentFormat: 'plain' });
  expect(await boris.read(chatId)).toEqual(['конец']);
});

test('a message waits until its only reader can be let in again', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  await forgetKeys(boris);
  // Boris is the only other reader and has no keys, so the send is rejected instead of going out
  // unread.
  await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow(enrollmentParticipantWaiting);
  await boris.transport.ensureKeyPackage();
  await anna.transport.maintainGroupMaterial(chatId);
  await anna.transport.send(chatId, 'важное');
  // The text is there once although it was sent twice, so the rejected attempt has left nothing
  // behind.
  expect(await boris.read(chatId)).toEqual(['начало', 'важное']);
});

test('a message that would reach nobody waits, though the service once names no participants', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  await forgetKeys(boris);
  // Anna's client sees an empty list of participants. It must not conclude from this that there is
  // nobody to wait for.
  anna.falsify = (path, answer) =>
    path === `/chats/${chatId}` ? { chat: { ...(answer as Chat).chat, participants: [] } } : answer;
  await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow(enrollmentParticipantWaiting);
});

test('a service that always says that members wait neither silences a group nor keeps it busy', async () => {
  const [anna, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  const chatId = await world.createGroup([anna, boris, clara]);
  const { id } = await boris.transport.identity();
  // Each answer about the state names Boris, who is really inside, and a device that does not
  // exist. Trying to let them in can therefore not end the claim.
  anna.falsify = (path, answer) =>
    path === `/crypto/chats/${chatId}/state`
      ? { ...(answer as object), waitingDeviceIds: [id, crypto.randomUUID()] }
      : answer;
  // Counts the attempts to let somebody in. Three sends may cause only one: the first one tries,
  // and the others do not repeat it.
  let tries = 0;
  anna.watch = (step) => {
    if (step.endsWith('/welcome-refreshes')) tries++;
    return 'go on';
  };
  for (const text of ['раз', 'два', 'три']) await anna.transport.send(chatId, text);
  expect(tries).toBe(1);
  expect(await boris.read(chatId)).toEqual(['раз', 'два', 'три']);
});

test.each(['a member who asks to be let in again', 'newcomers'])(
  'a group goes on though the service never gives out the keys of %s',
  async (who) => {
    const [clara, dmitri, elena] = await world.registerAll('Клара', 'Дмитрий', 'Елена');
    const { anna, boris, chatId } = await beginWithoutBoris(clara);
    if (who === 'newcomers') {
      // Lets Boris in first, so that in this case only the two newcomers are outside.
      await anna.transport.maintainGroupMaterial(chatId);
      for (const newcomer of [dmitri, elena]) await invite(anna, chatId, newcomer);
    }
    const { fetch } = anna.services;
    anna.services.fetch = async (url, init) =>
      url.endsWith('/key-packages/consume') ? Response.json({}, { status: 500 }) : fetch(url, init);
    // It may only have failed for a moment.
    await expect(anna.transport.send(chatId, 'дальше')).rejects.toThrow('500');
    // The clock stops after the first failure, so 1.1 minutes from here are at least 66 seconds
    // after it, more than the minute for which a group waits.
    const goTo = stopClock();
    goTo(1.1);
    await anna.transport.send(chatId, 'дальше');
    expect(await clara.read(chatId)).toEqual(['начало', 'дальше']);
    // The service gives out keys again. At 2.2 the client has to try once more, although it has
    // gone on without these people before.
    anna.services.fetch = fetch;
    goTo(2.2);
    await anna.transport.send(chatId, 'все здесь');
    // Only the last text is compared, because Boris may also have older ones while Dmitri joined
    // later.
    expect((await (who === 'newcomers' ? dmitri : boris).read(chatId)).at(-1)).toBe('все здесь');
  },
);

test.each(['member who asks to be let in again', 'newcomer'])(
  'a %s whose keys the service never gives out silences a group once, however long it lasts and whoever joins',
  async (who) => {
    const [clara, dmitri, elena] = await world.registerAll('Клара', 'Дмитрий', 'Елена');
    const { anna, boris, chatId } = await beginWithoutBoris(clara);
    if (who === 'newcomer') {
      await anna.transport.maintainGroupMaterial(chatId);
      await invite(anna, chatId, dmitri);
    }
    await denyKeysOf(who === 'newcomer' ? dmitri : boris, anna);
    // Here the clock stops before the first failure, which therefore happens at minute 0 exactly.
    const goTo = stopClock();
    await expect(anna.transport.send(chatId, 'раз')).rejects.toThrow('500');
    goTo(1.1);
    await anna.transport.send(chatId, 'раз');
    // Elena's keys are given out. Her joining changes the group, but must not begin a new wait for
    // the one whose keys are refused.
    await invite(anna, chatId, elena);
    // A rejected send would end the test here. The values cover the moment of the last send, 1.1,
    // and then ever longer gaps, so the silence at minute 0 has to be the only one.
    for (const minute of [1.1, 2.2, 13, 60]) {
      goTo(minute);
      await anna.transport.send(chatId, `${minute}`);
    }
    expect(await clara.read(chatId)).toEqual(['начало', 'раз', '1.1', '2.2', '13', '60']);
  },
);

test('who asks to be let in again misses nothing when the service fails for a moment, and once more hours later', async () => {
  const [clara] = await world.registerAll('Клара');
  const { anna, boris, chatId } = await beginWithoutBoris(clara);
  const goTo = stopClock();
  // The failure at 300 has to count as a new one. Measured from minute 0, the wait would long be
  // over, and the message would go out without Boris.
  for (const minute of [0, 300]) {
    goTo(minute);
    failOnce(503);
    await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow('503');
  }
  // The clock still stands at 300. The fault is used up, so this send lets Boris in instead of
  // leaving him out.
  await anna.transport.send(chatId, 'важное');
  expect(await boris.read(chatId)).toEqual(['начало', 'важное']);
});

test('who asks to be let in again misses nothing though the service has just failed for somebody who is inside now', async () => {
  const [clara] = await world.registerAll('Клара');
  const { anna, boris, chatId } = await beginWithoutBoris(clara);
  await clara.read(chatId);
  const goTo = stopClock();
  failOnce(503);
  await expect(anna.transport.send(chatId, 'раз')).rejects.toThrow('503');
  // Clara lets Boris in, not Anna. Anna's client has noted a failure for him and only learns from
  // the group that he is inside.
  await clara.transport.maintainGroupMaterial(chatId);
  await anna.transport.send(chatId, 'раз');
  await boris.read(chatId);
  await clara.read(chatId);

  // Now Clara waits. If the failure at minute 0 still counted, five minutes would have passed, and
  // the next send would leave her out.
  goTo(5);
  await world.setBack([clara], () => clara.transport.updateLeaf(chatId));
  await clara.transport.history(chatId);
  failOnce(503);
  await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow('503');
  await anna.transport.send(chatId, 'важное');
  expect((await clara.read(chatId)).at(-1)).toBe('важное');
});

test('who comes back to a group misses nothing when the service fails for a moment, though it went on without them once', async () => {
  const [anna, boris, dmitri] = await world.registerAll('Анна', 'Борис', 'Дмитрий');
  const chatId = await world.createGroup([anna, boris]);
  const goTo = stopClock();
  await invite(anna, chatId, dmitri);
  // At 0 the send waits for Dmitri, at 1.1 it goes on without him. Either outcome is accepted
  // here, since what he reads below shows that he got neither text.
  for (const minute of [0, 1.1]) {
    goTo(minute);
    failOnce(500);
    await anna.transport.send(chatId, `${minute}`).catch(() => {});
  }
  goTo(3);
  await anna.transport.send(chatId, 'с ним');
  expect(await dmitri.read(chatId)).toEqual(['с ним']);
  await dmitri.client.post(`/chats/${chatId}/leave`);
  await anna.transport.send(chatId, 'без него');

  // Dmitri has been let in and has left since, so what was noted about his first arrival must not
  // shorten the wait for his second one.
  goTo(300);
  await dmitri.transport.ensureKeyPackage();
  await invite(anna, chatId, dmitri);
  failOnce(503);
  await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow('503');
  await anna.transport.send(chatId, 'важное');
  expect((await dmitri.read(chatId)).at(-1)).toBe('важное');
});

test.each(['newcomers', 'members who ask to be let in again'])(
  'a service that gives out no keys silences a group for one minute, though %s keep coming',
  async (who) => {
    const people = await world.registerAll('Вадим', 'Глеб', 'Дмитрий', 'Елена');
    const [anna, boris] = await world.registerAll('Анна', 'Борис');
    const areNew = who === 'newcomers';
    // Members who are to be set back must be in the group from the beginning, while newcomers are
    // invited one by one below.
    const chatId = await world.createGroup([anna, boris, ...(areNew ? [] : people)]);
    const { fetch } = anna.services;
    anna.services.fetch = async (url, init) =>
      url.endsWith('/key-packages/consume') ? Response.json({}, { status: 500 }) : fetch(url, init);
    const goTo = stopClock();
    const silentMinutes: number[] = [];
    for (const [index, person] of people.entries()) {
      // People come at 0, 0.9, 1.8 and 2.7, and Anna writes at each arrival and half a minute
      // later.
      const minute = index * 0.9;
      goTo(minute);
      if (areNew) await invite(anna, chatId, person);
      else {
        await person.read(chatId);
        await world.setBack([person], () => person.transport.updateLeaf(chatId));
        await person.transport.history(chatId);
      }
      for (const time of [minute, minute + 0.5]) {
        goTo(time);
        await anna.transport.send(chatId, `${time}`).catch(() => silentMinutes.push(time));
      }
    }
    // The wait runs from the first failure at 0. So 0, 0.5 and 0.9 are silent, while 1.4 goes out,
    // although the second person came only half a minute before.
    expect(silentMinutes).toEqual([0, 0.5, 0.9]);
  },
);

test('who asks to be let in again misses nothing when the service fails for a moment, though it failed for longer on the day before', async () => {
  const [clara] = await world.registerAll('Клара');
  const { anna, boris, chatId } = await beginWithoutBoris(clara);
  const goTo = stopClock();
  // The second failure comes after more than a minute, so the group goes on without Boris, and the
  // client has noted a long failure for him.
  for (const minute of [0, 1.1]) {
    goTo(minute);
    failOnce(503);
    await anna.transport.send(chatId, `${minute}`).catch(() => {});
  }
  // The service works again, but he has no keys before the next day.
  await forgetKeys(boris);
  // Now the obstacle is his lack of keys and no longer a failing service. Clara can read, so the
  // message goes out without him.
  goTo(10);
  await anna.transport.send(chatId, 'без него');

  // Nearly 17 hours later a single failure must again make the message wait, whatever was noted on
  // the day before.
  goTo(1_000);
  await boris.transport.ensureKeyPackage();
  failOnce(503);
  await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow('503');
  await anna.transport.send(chatId, 'важное');
  expect((await boris.read(chatId)).at(-1)).toBe('важное');
});

test('who asks to be let in again misses nothing when the service fails for a moment, though it did so minutes before for somebody who has left since', async () => {
  const [anna, boris, dmitri, elena] = await world.registerAll('Анна', 'Борис', 'Дмитрий', 'Елена');
  const chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'начало');
  await boris.read(chatId);
  const goTo = stopClock();
  for (const newcomer of [dmitri, elena]) await invite(anna, chatId, newcomer);
  failOnce(503);
  await expect(anna.transport.send(chatId, 'раз')).rejects.toThrow('503');
  // Dmitri leaves while the failure noted at minute 0 still concerns him, so it is never settled
  // by letting him in.
  await dmitri.client.post(`/chats/${chatId}/leave`);
  // The service works again: it lets in Elena at once.
  await anna.transport.send(chatId, 'раз');
  expect(await elena.read(chatId)).toEqual(['раз']);
  await boris.read(chatId);

  // If the failure from minute 0 still counted, the first attempt below would go out without Boris
  // at once, and he would miss that text.
  goTo(9);
  await world.setBack([boris], () => boris.transport.updateLeaf(chatId));
  await boris.transport.history(chatId);
  failOnce(503);
  // The outbox tries again what the service has refused for a moment.
  await anna.transport.send(chatId, 'важное').catch(() => anna.transport.send(chatId, 'важное'));
  goTo(11);
  await anna.transport.send(chatId, 'потом');
  expect(await boris.read(chatId)).toEqual(['начало', 'раз', 'важное', 'потом']);
});

test('who asks to be let in again gets a whole minute, though one member is never let in and another one has no keys', async () => {
  const [clara, dmitri, elena] = await world.registerAll('Клара', 'Дмитрий', 'Елена');
  const { anna, boris, chatId } = await beginWithoutBoris(clara, dmitri, elena);
  for (const one of [clara, dmitri]) await one.read(chatId);
  await world.setBack([clara], () => clara.transport.updateLeaf(chatId));
  await clara.transport.history(chatId);
  await forgetKeys(clara);
  await denyKeysOf(boris, anna);
  const goTo = stopClock();
  // Boris is refused by the service and Clara has no keys, so the group goes on without both. The
  // outcome of these sends does not matter here.
  for (const minute of [0, 1.1, 20]) {
    goTo(minute);
    await anna.transport.send(chatId, `${minute}`).catch(() => {});
  }
  await dmitri.read(chatId);
  await world.setBack([dmitri], () => dmitri.transport.updateLeaf(chatId));
  await dmitri.transport.history(chatId);
  // Comes on top of the refusal for Boris, which stays in force.
  await denyKeysOf(dmitri, anna);
  const results: string[] = [];
  // Dmitri's wait begins at 20.9. At 21.05 only 9 seconds have passed, though it is more than a
  // minute since the send at 20, so counting from there would leave him out too early. At 22 his
  // minute is over.
  for (const minute of [20.9, 21.05, 22]) {
    goTo(minute);
    results.push(
      await anna.transport.send(chatId, 'важное').then(
        () => 'sent',
        () => 'waits',
      ),
    );
  }
  expect(results).toEqual(['waits', 'waits', 'sent']);
});

test('a message goes out at once though the service has once said that its only reader waits', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'начало');
  const { id } = await boris.transport.identity();
  let lies = 1;
  anna.falsify = (path, answer) =>
    path === `/crypto/chats/${chatId}/state` && lies-- > 0
      ? { ...(answer as object), waitingDeviceIds: [id] }
      : answer;
  await anna.transport.send(chatId, 'важное');
  expect(await boris.read(chatId)).toEqual(['начало', 'важное']);
});

test('who asks to be let in again is let in before the last one inside leaves', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  const [clara] = await world.registerAll('Клара');
  await leaveTo(boris, anna, chatId);
  // Boris can invite and write only if he was let in before Anna left, so Clara's reading proves
  // it.
  await invite(boris, chatId, clara);
  await boris.transport.send(chatId, 'теперь моя');
  expect(await clara.read(chatId)).toEqual(['теперь моя']);
});

test('newcomers are let in before the last one inside leaves, though another member waits outside', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  // Boris cannot be let in at all now. Anna must still be able to let in the newcomers and leave.
  await forgetKeys(boris);
  const [clara, dmitri] = await world.registerAll('Клара', 'Дмитрий');
  for (const newcomer of [clara, dmitri]) await invite(anna, chatId, newcomer);
  await leaveTo(clara, anna, chatId);
  await clara.transport.send(chatId, 'теперь моя');
  // Dmitri reads what Clara writes, so both were let in and not only the new owner.
  expect(await dmitri.read(chatId)).toEqual(['теперь моя']);
});

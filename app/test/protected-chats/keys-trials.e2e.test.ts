/*
 * Plays through rare courses of events in which a chat could close for good or a message could be
 * lost: a founder who goes before others have devices, a service that gives a wrong answer, and a
 * member who was set back and has to be let in again. Each test gets a world of its own, since
 * some change its database or its answers. `goOn` stands for the time in which the applications do
 * their upkeep, and the outcome is judged by what the others can read.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { maintain } from './trusted-devices';
import { World } from './world';

let world: World;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  // 100 days in seconds, so no access token runs out when the tests move the clock.
  world = await World.start({ accessTokenSeconds: 100 * 86_400 });
});
afterEach(async () => {
  await world.close();
  vi.useRealTimers();
});

/** The applications run for some minutes. */
async function goOn(...devices: Installation[]): Promise<void> {
  // Four rounds move the clock four minutes in all. The devices take turns in the order given, so
  // a later one can already use what an earlier one has put on the service. A failed round is let
  // pass, because the next one may find what was missing.
  for (let round = 0; round < 4; round++) {
    vi.advanceTimersByTime(60_000);
    for (const device of devices) await maintain(device).catch(() => {});
  }
}

// 1
test.each(['leaves', 'hands it over and stays away'])(
  'a group does not close for everybody because its founder %s before anybody else has a device',
  async (how) => {
    const anna = await world.register('Анна');
    // These are accounts with an application installed but no device registered, so Anna's is the
    // only device when the group is created.
    const people = ['Борис', 'Клара'].map((name) => TestClient.register(world.service.origin, name));
    const [boris, clara] = (await Promise.all(people)).map((one) => world.install(one)) as [
      Installation,
      Installation,
    ];
    const chatId = await world.createGroup([anna, boris, clara]);
    const heir = { newOwnerUserId: boris.userId, confirmed: true };
    await anna.client.post(`/chats/${chatId}/transfer-ownership`, heir);
    if (how === 'leaves') await anna.client.post(`/chats/${chatId}/leave`);

    for (const one of [boris, clara]) {
      await one.transport.registerFirstDevice();
      await one.transport.ensureKeyPackage();
    }
    // Anna's device gets no turn here or later. Even where she stays a participant, Boris and
    // Clara have to get the chat going without her.
    await goOn(boris, clara);
    await boris.transport.resumeEnrollment(chatId);
    await boris.transport.send(chatId, 'есть кто?');
    expect(await clara.read(chatId)).toEqual(['есть кто?']);
  },
);

// 2
test.each(['gives it for a first message', 'lists it as a chat with Clara'])(
  'a channel that only Clara reads besides goes on after the service once %s',
  async (lie) => {
    const [anna, clara, eva] = await world.registerAll('Анна', 'Клара', 'Ева');
    const { community } = (await anna.client.post('/communities', { name: 'Двор' })).body;
    const { chatId } = community.channels[0];
    const { token } = (await anna.client.post(`/communities/${community.id}/invites`, {})).body.invite;
    await clara.client.post(`/invites/${token}/accept`);
    await anna.transport.resumeEnrollment(chatId);
    await anna.transport.send(chatId, 'начало');

    if (lie.startsWith('gives')) {
      const { falsify } = anna;
      // The answer to the direct enrollment carries the id of the channel, so a message for Clara
      // alone would go there if it were believed. Whether `beginDirect` then fails is left open;
      // what counts is that the text doesn't turn up in the channel.
      anna.falsify = (path, answer) =>
        path === '/chats/direct/enroll' ? { ...(answer as object), chatId } : answer;
      await anna.transport.beginDirect(clara.userId, 'только тебе').catch(() => {});
      anna.falsify = falsify;
    } else {
      // For one reading the channel passes for a direct chat with Clara. The answer is taken back
      // afterwards, and nothing of it may stick: Eva must still be let in below.
      anna.services.partnerOf = (id) => (id === chatId ? clara.userId : undefined);
      await anna.read(chatId);
      anna.services.partnerOf = () => undefined;
    }
    expect(await clara.read(chatId)).toEqual(['начало']);
    await eva.client.post(`/invites/${token}/accept`);
    await anna.transport.send(chatId, 'Ева с нами');
    expect(await eva.read(chatId)).toEqual(['Ева с нами']);
  },
);

// 3
test.each(['', ' and has no keys left'])(
  'nothing is lost that is written to somebody who asks to be let in again%s',
  async (more) => {
    const [anna, boris] = await world.registerAll('Анна', 'Борис');
    const { chatId } = await anna.transport.beginDirect(boris.userId, 'начало');
    await boris.read(chatId);
    await world.setBack([boris], () => boris.transport.updateLeaf(chatId));
    await boris.transport.history(chatId);
    // Removes the unused keys of all devices, not just those of Boris. Without them Anna can't add
    // him again until he has published new ones.
    if (more) world.service.service.database.run('DELETE FROM keyPackages WHERE usedAtSequence IS NULL');

    // Anna has just opened her laptop.
    const sent = anna.transport.send(chatId, 'важное');
    if (more) {
      // Boris comes first in `goOn`, so his upkeep can supply new keys before Anna's turn. The
      // same text is then sent again, and the final list has it once: the refused attempt must not
      // arrive as well.
      await expect(sent).rejects.toThrow(enrollmentParticipantWaiting);
      await goOn(boris, anna);
      await anna.transport.send(chatId, 'важное');
    } else await sent;
    await goOn(boris, anna);
    expect(await boris.read(chatId)).toEqual(['начало', 'важное']);
  },
);

/*
 * Checks that a protected group stays usable after members have reset their accounts, and that
 * nothing is sent to new keys which nobody known has accepted. Before each test a fresh world gets
 * four members and one message that all have read; the helpers then work on that shared chat. A
 * table of plays varies what becomes of the member who let somebody in again, and one common test
 * runs each of them. Three further tests cover a device that could not be let in, a sponsor's
 * device that is revoked, and a member who was away during two resets.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Installation } from './installation';
import { maintain, protect, resetAccount, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
/** Founds the group. */
let boris: Installation;
let anna: Installation;
let vera: Installation;
/** Away from the first message on. */
let gleb: Installation;
let chatId: string;

beforeEach(async () => {
  world = await World.start();
  [boris, anna, vera, gleb] = await world.registerAll('Борис', 'Анна', 'Вера', 'Глеб');
  await protect(boris);
  chatId = await world.createGroup([boris, anna, vera, gleb]);
  await boris.transport.send(chatId, 'начало');
  // Gleb reads here too, so he knows everybody's first keys and has to catch up from there.
  for (const device of [anna, vera, gleb]) await device.read(chatId);
});
afterEach(() => world.close());

/** The user compares codes with everybody whose keys have changed, or only with the one given. */
async function compare(device: Installation, person?: Installation): Promise<void> {
  for (const { targetUserId, status, payload, revision } of await device.transport.contactStates(chatId)) {
    // Without a person, contacts in any other status are left alone; with one, the status doesn't
    // matter.
    const isMeant = person ? targetUserId === person.userId : status === 'changed';
    if (isMeant) await device.transport.verifyContact(chatId, targetUserId, payload!, revision);
  }
}

/** The account gets a new identity, and the sponsor lets it into the group again. */
async function reset(person: Installation, sponsor: Installation): Promise<Installation> {
  const renewed = await resetAccount(world, person);
  await compare(sponsor, person);
  await sponsor.transport.approveGroupReset(chatId, person.userId);
  await sponsor.transport.send(chatId, 'с возвращением');
  // Exactly one message: the new identity starts at its readmission and doesn't see 'начало',
  // which went to the old one.
  expect(await renewed.read(chatId)).toEqual(['с возвращением']);
  return renewed;
}

const leave = async (person: Installation) =>
  expect((await person.client.post(`/chats/${chatId}/leave`)).status).toBe(200);

/** Each returns the devices that are up to date at its end. */
const plays: [name: string, play: () => Promise<Installation[]>][] = [
  [
    'and whoever let her in again has left',
    async () => {
      const newVera = await reset(vera, anna);
      await leave(anna);
      return [newVera, boris];
    },
  ],
  [
    'and whoever let her in again has another signing key',
    async () => {
      const newVera = await reset(vera, boris);
      await trustOf(boris).rotateSigningCredential();
      return [newVera, boris];
    },
  ],
  [
    'and whoever let her in again has another computer',
    async () => {
      const newVera = await reset(vera, boris);
      const computer = await world.addDevice(boris);
      await boris.transport.send(chatId, 'новый компьютер');
      await computer.read(chatId);
      await trustOf(computer).revokeDevice((await boris.transport.identity()).id);
      // The first device of Boris is revoked by now, so his new computer stands for him among the
      // present.
      return [newVera, computer];
    },
  ],
  [
    'and whoever let her in again has reset, too',
    async () => {
      const newVera = await reset(vera, boris);
      // The two have vouched for each other in turn: the old Boris for the new Vera, and she for
      // the new Boris.
      return [newVera, await reset(boris, newVera)];
    },
  ],
  [
    'and left, and whoever let her in again has reset, too',
    async () => {
      const newVera = await reset(vera, boris);
      // Anna accepts the new Vera before she leaves, since Anna is the one who stays, writes on
      // and lets Boris in.
      await compare(anna, newVera);
      await leave(newVera);
      await anna.transport.send(chatId, 'пока');
      return [anna, await reset(boris, anna)];
    },
  ],
  ['twice', async () => [await reset(await reset(vera, boris), anna), anna, boris]],
];

test.each(plays)(
  'a group stays open for everybody when a member has reset the account %s',
  async (_, play) => {
    // The plays are functions because their table is built when the module loads, before
    // beforeEach has filled in boris, anna and the others.
    const present = await play();
    // Two rounds, so that the first device also gets a turn after the last one has had its own.
    for (const device of [...present, ...present]) await maintain(device);
    const dina = await world.register('Дина');
    const [writer] = present as [Installation];
    await compare(writer);
    // Takes the latest installation of Boris. With [newVera, computer] present it is the computer;
    // with [newVera, anna, boris] it is the one from the beginning.
    const owner = [boris, ...present].findLast(({ userId }) => userId === boris.userId)!;
    const { status } = await owner.client.post(`/chats/${chatId}/participants`, {
      participantUserId: dina.userId,
    });
    expect(status).toBe(200);
    await writer.transport.send(chatId, 'все здесь?');

    for (const device of [gleb, dina]) {
      await compare(device);
      expect((await device.read(chatId)).at(-1)).toBe('все здесь?');
    }
    const texts = ['я вернулся', 'я новенькая'];
    await gleb.transport.send(chatId, texts[0]!);
    await dina.transport.send(chatId, texts[1]!);
    for (const device of present) {
      await compare(device);
      expect((await device.read(chatId)).slice(-2)).toEqual(texts);
    }
  },
);

test.each([true, false])(
  'who could not be let in finds what somebody wrote before the reset (known before: %s)',
  async (isKnown) => {
    const dima = await world.register('Дима');
    // Asking for the contact states in an earlier group shows Dima the keys Vera has before her
    // reset; otherwise he meets her only afterwards.
    if (isKnown) await dima.transport.contactStates(await world.createGroup([vera, dima]));
    // Others can't add a device without keys: authors write copies for it.
    const { id } = await dima.transport.identity();
    world.service.service.database.run('DELETE FROM keyPackages WHERE deviceId = ?', id);
    const common = await world.createGroup([anna, vera, dima]);
    await vera.read(common);
    await vera.transport.send(common, 'от Веры');
    await anna.transport.send(common, 'от Анны');
    // Nobody lets Vera back in here. Her message has to reach Dima although the identity that
    // wrote it has been replaced.
    await resetAccount(world, vera);

    // The order matters: Dima's device needs a key package again before Anna can resume letting it
    // in, and her next message comes after that.
    await dima.transport.ensureKeyPackage();
    await anna.transport.resumeEnrollment(common);
    await anna.transport.send(common, 'привет, Дима');
    expect(await dima.read(common)).toEqual(['от Веры', 'от Анны', 'привет, Дима']);
  },
);

test('whom only a computer has vouched for that is revoked later, nobody writes to any more', async () => {
  const stolen = await world.addDevice(boris);
  for (const device of [boris, stolen, boris, stolen]) await maintain(device);
  await boris.transport.send(chatId, 'второй компьютер');
  await stolen.read(chatId);
  // Anna never compares codes with the new Vera. That she can write to her rests on the acceptance
  // by this second device of Boris.
  const newVera = await reset(vera, stolen);
  await anna.transport.send(chatId, 'привет, Вера');
  expect((await newVera.read(chatId)).at(-1)).toBe('привет, Вера');

  await maintain(boris);
  await trustOf(boris).revokeDevice((await stolen.transport.identity()).id);
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('CHAT_RESET_ADMISSION_REQUIRED');
  // His other computer knows that he has compared the codes, and says so.
  await boris.read(chatId);
  await anna.transport.send(chatId, 'ещё раз');
  // The two texts are neighbours, so the refused 'тайна' didn't arrive later either.
  expect((await newVera.read(chatId)).slice(-2)).toEqual(['привет, Вера', 'ещё раз']);
});

test('who was away reads on, but nothing goes to new keys that nobody known has accepted', async () => {
  const newVera = await reset(vera, boris);
  const newBoris = await reset(boris, newVera);
  await newVera.transport.send(chatId, 'это я, Вера');
  // Gleb still gets the greeting that the old Boris, whose keys he knows, wrote for Vera. What the
  // new Vera wrote afterwards is held back until he compares the codes.
  expect(await gleb.read(chatId)).toEqual(['начало', 'с возвращением']);
  await expect(gleb.transport.send(chatId, 'тайна')).rejects.toThrow('CHAT_RESET_ADMISSION_REQUIRED');
  expect(await newBoris.read(chatId)).not.toContain('тайна');

  // Nor does he follow them into another group, when he has lost his place in this one.
  await gleb.transport.request('POST', `/crypto/chats/${chatId}/rejoin`, {}, true);
  await maintain(newBoris);
  const { waiting } = await trustOf(gleb).joinAvailableWelcomes();
  // The invitation is there but stays waiting, because the identities behind it are not accepted
  // yet.
  expect(waiting).toMatchObject([{ chatId, kind: 'identity' }]);

  await compare(gleb);
  // Now the rest follows in order: the second greeting is the one from Vera to the new Boris, and
  // what Gleb had read before rejoining is still there.
  expect(await gleb.read(chatId)).toEqual(['начало', 'с возвращением', 'с возвращением', 'это я, Вера']);
  await gleb.transport.send(chatId, 'здесь');
  expect((await newBoris.read(chatId)).at(-1)).toBe('здесь');
});

/*
 * Builds the stored data of a light and a heavy account once and leaves it in a folder for later
 * starts. A local service is filled first: the messages of plain chats and communities as rows
 * written straight into its database, protected chats through devices that take part in them. The
 * owners write the protected history while those devices are stopped; the devices then start
 * again, take it in, settle and are stopped before their folders are copied. The service's own
 * data is copied last, and its presence tells a later run that everything is ready.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { LocalService } from '@nadri/local-service';
import { addCrowd, joinAll } from '@nadri/local-service/demonstration/crowd';
import { paintAvatar } from '@nadri/local-service/demonstration/pictures';
import { TestClient } from '@nadri/local-service/testing/client';
import { freeze, workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import { ProtectedRecordStore } from '../src/e2ee/protected-record-store';
import { BrowserProfile } from '../test/browser/browser';
import { BrowserDevice } from '../test/browser/browser-device';
import { buildTestPages } from '../test/browser/test-pages';
import type { Installation } from '../test/protected-chats/installation';
import { post } from '../test/protected-chats/post-message';
import { World } from '../test/protected-chats/world';
import { RunningDevice } from '../test/running-devices/running-device';
import { keepRecoverySet } from '../test/support/application';

/**
 * `messages` counts per protected chat: 80 chats of 250 make 20,000, against 200 in the light
 * account. `plain` and `protected` together are an account's chats outside communities, 600 and
 * 12. `members` applies to the first community alone.
 */
const SIZES = {
  light: { plain: 8, protected: 4, messages: 50, communities: 1, channels: 5, members: 20 },
  heavy: { plain: 520, protected: 80, messages: 250, communities: 15, channels: 60, members: 3000 },
};
const PLAIN_MESSAGES = 60;
const CHANNELS_IN_CATEGORY = 10;
const AVATARS = 40;
const MINUTE_MS = 60_000;
const SETTLING_MS = 60_000;
const WORDS =
  'завтра встреча отчёт проект дорога погода вечером спасибо договор билеты поезд ужин книга'.split(' ');

export type Size = keyof typeof SIZES;
export type Edition = 'desktop' | 'browser';

/** A browser keeps what it stores by the service's address. */
export const PORT = 38_472;
export const dataOf = (folder: string, size: Size, edition: Edition) => join(folder, `${size}-${edition}`);

/**
 * Always the same text for a number, from 3 to 25 words long. sentence(0) takes places 0, 1 and 4
 * of WORDS, the squares of 0, 1 and 2, which gives «завтра встреча дорога».
 */
const sentence = (number: number) =>
  Array.from({ length: 3 + ((number * 7) % 23) }, (_, at) => WORDS[(number + at ** 2) % WORDS.length]).join(
    ' ',
  );

/**
 * Makes a light and a heavy account, each once for the application and once for a browser, and the service that they
 * use. They stay in the folder for later runs.
 */
export async function prepareAccounts(folder: string): Promise<void> {
  // `service` gets its name only near the very end, so without it whatever the folder holds is
  // left from an unfinished run and is made anew.
  if (existsSync(join(folder, 'service'))) return;
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  // Comes before the world starts, so that its installations write through the replaced methods
  // from their first record on.
  keepRecordsInMemory();
  const webFolder = await buildTestPages();
  const world = await World.start({ accessTokenSeconds: 864_000, port: PORT, webFolder });
  const owners = await world.registerAll('Борис', 'Вера', 'Глеб', 'Дина');
  const crowd = await addPeople(world.service);
  for (const size of ['light', 'heavy'] as const) {
    const profile = new BrowserProfile();
    const desktop = await RunningDevice.start(world.service.origin, {});
    const browser = await BrowserDevice.start(world.service.origin, profile);
    const devices = [desktop, browser];
    for (const device of devices) {
      // Registers a new account for each device, both called «Анна», so the application and the
      // browser never share one.
      await device.signIn((await TestClient.register(world.service.origin, 'Анна')).email);
      await device.transport.registerFirstDevice();
    }
    const userIds = devices.map(({ userId }) => userId);
    addPlainChats(world.service, size, userIds, crowd);
    await addCommunities(world.service, size, owners[0], userIds, crowd);
    const chatIds = await addProtectedChats(size, owners, devices);
    // Otherwise they would follow each message.
    await desktop.application.quit();
    await browser.host.page.close();
    await Promise.all(owners.map((owner, place) => write(owner, chatIds[place]!, SIZES[size].messages)));
    for (const device of devices) {
      await device.restart();
      for (const chatId of chatIds.flat()) await device.transport.sync(chatId);
      // From now on it works for its account by itself, and makes its backup.
      device.isPageQuiet = false;
      await device.restart();
      await keepRecoverySet(device.host.page);
      await setTimeout(SETTLING_MS);
    }
    // Both are shut before the copying, so that they change no file while it is copied.
    await desktop.application.quit();
    await profile.close();
    cpSync(desktop.folder, dataOf(folder, size, 'desktop'), { recursive: true });
    cpSync(profile.folder, dataOf(folder, size, 'browser'), { recursive: true });
    await Promise.all(devices.map((device) => device.close()));
    // While it is away a message comes, so that the next start has something to back up.
    await post(owners[0], chatIds[0]![0]!, 'Доброе утро');
    console.log(`The ${size} account is ready`);
  }
  const { dataFolder } = world.service;
  // Moves what is still in the write-ahead log into the database file and empties the log, so that
  // the main file alone holds the data.
  world.service.service.database.run('PRAGMA wal_checkpoint(TRUNCATE)');
  cpSync(dataFolder, join(folder, 'copying'), { recursive: true });
  // A rename within one folder happens in one step, so an interrupted copy stays under `copying`
  // and is never taken for finished data.
  renameSync(join(folder, 'copying'), join(folder, 'service'));
  await world.close();
  rmSync(webFolder, { recursive: true });
}

/** Writing the files of those who only write the history would take an hour. */
function keepRecordsInMemory(): void {
  // Holds the latest record of each user by id. A user's first write also reaches the disk; later
  // ones replace only the entry here, and reading looks nowhere else, so a user not yet written in
  // this run reads as null.
  const records = new Map<string, ReturnType<typeof workingCopy>>();
  const { write } = ProtectedRecordStore.prototype;
  ProtectedRecordStore.prototype.read = async (userId) => records.get(userId) ?? null;
  ProtectedRecordStore.prototype.write = async function (userId, changed) {
    if (!records.has(userId)) await write.call(this, userId, changed);
    // Keeps a frozen copy, so that what the caller changes in its record afterwards does not reach
    // the kept one.
    records.set(userId, freeze(workingCopy(changed)));
  };
}

async function addPeople({ service }: LocalService): Promise<string[]> {
  const crowd = addCrowd(service, 3300, Date.now());
  for (let index = 0; index < AVATARS; index++) {
    const colour = (seed: number): [number, number, number] => [(seed * 53) % 256, (seed * 97) % 256, 150];
    const name = await service.avatars.store(paintAvatar(colour(index), colour(index + 77)));
    const ids = crowd.filter((_, at) => at % AVATARS === index);
    service.database.write(() => {
      for (const id of ids) service.database.run('UPDATE users SET avatarName = ? WHERE id = ?', name, id);
    });
  }
  return crowd;
}

/** Half of them with one person, and half groups. The accounts share the groups. */
function addPlainChats({ service }: LocalService, size: Size, userIds: string[], crowd: string[]): void {
  const { chats, database } = service;
  database.write(() => {
    for (let number = 0; number < SIZES[size].plain; number++) {
      const isDirect = number % 2 === 0;
      const others = crowd.slice(number, number + (isDirect ? 1 : 8));
      // Direct chats are made once per account, a group once for both. Number 0 gives two chats
      // with the same person; number 1 gives one group of ten, eight of the crowd and the two
      // accounts.
      for (const own of isDirect ? userIds.map((id) => [id]) : [userIds]) {
        const members = [...own, ...others].map((userId) => ({ userId, role: 'member' as const }));
        const { id } = chats.create(isDirect ? 'direct' : 'group', 'legacy_plain', members);
        if (!isDirect) database.run('UPDATE chats SET title = ? WHERE id = ?', `Группа ${number}`, id);
        addMessages(database, id, [...others, ...own], Date.now() - number * 20 * MINUTE_MS);
        // Runs after addMessages, whose entries it looks through. Numbers 0 to 4 leave 0 to 4
        // unread, then it starts over.
        for (const userId of own) countUnread(database, id, userId, number % 5);
      }
    }
  });
}

async function addCommunities(
  { service }: LocalService,
  size: Size,
  { client }: Installation,
  userIds: string[],
  crowd: string[],
): Promise<void> {
  const plain = { cryptoMode: 'legacy_plain' };
  const { communities, channels, members } = SIZES[size];
  for (let number = 1; number <= communities; number++) {
    const { body } = await client.post('/communities', { name: `Сообщество ${number}`, ...plain });
    const path = `/communities/${body.community.id}`;
    let categoryId: string | undefined;
    for (let index = 0; index < channels; index++) {
      // Opens a category at 0, 10, 20 and so on, and the last of each ten is a voice channel. 60
      // channels make six categories with one voice channel each; five make one category without
      // any.
      if (index % CHANNELS_IN_CATEGORY === 0) {
        categoryId = (await client.post(`${path}/categories`, { name: `Раздел ${index}` })).body.category.id;
      }
      const type = index % CHANNELS_IN_CATEGORY === 9 ? 'voice' : 'text';
      const fields = { name: `канал ${index}`, type, categoryId, ...plain };
      const { chatId } = (await client.post(`${path}/channels`, fields)).body.channel;
      service.database.write(() => addMessages(service.database, chatId, crowd.slice(0, 20), Date.now()));
    }
    joinAll(service, body.community.id, [...crowd.slice(0, number === 1 ? members : 40), ...userIds]);
  }
}

type Database = LocalService['service']['database'];

/** Written directly into the tables. */
function addMessages(database: Database, chatId: string, writers: string[], end: number): void {
  for (let index = 1; index <= PLAIN_MESSAGES; index++) {
    const id = randomUUID();
    const writer = writers[index % writers.length]!;
    const at = end - (PLAIN_MESSAGES - index) * MINUTE_MS;
    database.run(
      `INSERT INTO messages
         (id, chatId, senderId, text, contentFormat, linkPreviewDisabled, mentions, createdAt, deliveredAt)
       VALUES (?, ?, ?, ?, 'plain', 0, '[]', ?, 1)`,
      ...[id, chatId, writer, sentence(index), at],
    );
    database.run(
      `INSERT INTO timeline (chatId, createdAt, entryId, kind, authorId, counts) VALUES (?, ?, ?, 'message', ?, 1)`,
      ...[chatId, at, id, writer],
    );
    if (index < PLAIN_MESSAGES) continue;
    database.run(
      `UPDATE chats SET lastEntryAt = ?1, lastEntryId = ?2, lastEntryKind = 'message', lastTime = ?1, lastActivityAt = ?1
       WHERE id = ?3`,
      ...[at, id, chatId],
    );
  }
}

/**
 * Takes the entry `count` places before the newest as the last one read: for 3 that is the fourth
 * newest, with three after it; for 0 the newest itself. `count` must stay below the number of
 * entries, or there is no row to take the time from.
 */
function countUnread(database: Database, chatId: string, userId: string, count: number): void {
  const { createdAt: readAt } = database.get<{ createdAt: number }>(
    'SELECT createdAt FROM timeline WHERE chatId = ? ORDER BY createdAt DESC LIMIT 1 OFFSET ?',
    ...[chatId, count],
  )!;
  database.run(
    'INSERT INTO chatStates (chatId, userId, readAt, unread) VALUES (?, ?, ?, ?)',
    ...[chatId, userId, readAt, count],
  );
}

/** Returns the ids of each owner's chats. */
async function addProtectedChats(
  size: Size,
  owners: readonly Installation[],
  devices: readonly (RunningDevice | BrowserDevice)[],
): Promise<string[][]> {
  const chatIds: string[][] = owners.map(() => []);
  for (let number = 0; number < SIZES[size].protected; number++) {
    const place = number % owners.length;
    const { client, transport } = owners[place]!;
    // The devices offer a new key package before each chat is made with them as participants. The
    // owner then resumes the enrolment, and only after that do the devices ask for the history.
    for (const device of devices) await device.transport.publishKeyPackage();
    const { body } = await client.post('/chats/group', {
      title: `Защищённая ${number + 1}`,
      participantIds: devices.map(({ userId }) => userId),
      cryptoMode: 'e2ee_enrolling',
    });
    await transport.resumeEnrollment(body.chatId);
    for (const device of devices) await device.transport.history(body.chatId);
    chatIds[place]!.push(body.chatId);
  }
  return chatIds;
}

async function write(owner: Installation, chatIds: readonly string[], count: number): Promise<void> {
  for (const chatId of chatIds) {
    for (let index = 0; index < count; index++) await post(owner, chatId, sentence(index));
  }
}

import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { resolve } from 'node:path';
import { DEVELOPMENT_API_ORIGIN } from '@nadri/shared/configuration';
import { DAY, MINUTE } from '../core/time';
import { startLocalService } from '../index';
import { ACQUAINTANCES, meetAcquaintances } from './acquaintances';
import { foundCommunities } from './communities';
import { DIRECT, GROUP, PEOPLE, type PersonName } from './conversations';
import { emailOf, type People, pictureForm, play, signUp } from './players';
import { openTeam } from './team';

export const DEMONSTRATION_EMAILS = Object.values({ ...PEOPLE, ...ACQUAINTANCES }).map(({ username }) =>
  emailOf(username),
);

const NAMES = Object.keys(PEOPLE) as PersonName[];
/** The conversations end this long ago, so that the newest are from today or yesterday. */
const QUIET_TIME = 40 * MINUTE;

export function isNewFolder(dataFolder: string): boolean {
  return !existsSync(dataFolder) || readdirSync(dataFolder).length === 0;
}

/**
 * Fills a new data folder. An interrupted first start leaves nothing behind. `origin` is where the service will be
 * reached afterwards.
 */
export async function fillWithDemonstration(
  dataFolder: string,
  origin = DEVELOPMENT_API_ORIGIN,
): Promise<void> {
  if (!isNewFolder(dataFolder)) return;
  const unfinished = `${resolve(dataFolder)}.unfinished`;
  rmSync(unfinished, { recursive: true, force: true });
  await playDemonstration(unfinished, origin);
  rmSync(dataFolder, { recursive: true, force: true });
  renameSync(unfinished, dataFolder);
}

/**
 * A few people and their conversations. They register and write through the service itself, with a clock set to the
 * past, so that their data is the same as that of real users.
 */
async function playDemonstration(dataFolder: string, origin: string): Promise<void> {
  let now = Date.now();
  const running = await startLocalService({
    dataFolder,
    port: 0,
    clock: () => now,
    // The clock jumps over days within one session.
    accessTokenSeconds: (60 * DAY) / 1000,
  });
  try {
    const end = now - QUIET_TIME;
    const moveTo = (time: number) => {
      now = time;
    };
    moveTo(end - 30 * DAY);
    const people = await signUp(running, PEOPLE);
    await becomeContacts(people);
    const { chatId } = await people.anna('POST', '/chats/group', {
      title: GROUP.title,
      participantIds: GROUP.members.filter((name) => name !== 'anna').map((name) => people.ids[name]),
      cryptoMode: 'legacy_plain',
    });
    await people.anna('POST', `/chats/${chatId}/avatar`, pictureForm('Ладога.png', GROUP.avatar()));
    await play(people, chatId, GROUP.lines, end, moveTo);

    for (const [index, { between, lines }] of DIRECT.entries()) {
      const [first, second] = between;
      moveTo(end - 20 * DAY + index);
      const opening = {
        participantUserId: people.ids[second],
        text: 'Привет!',
        clientMessageId: randomUUID(),
      };
      const direct = await people[first]('POST', '/chats/direct/messages', opening);
      await play(people, direct.chatId, lines, end - index * 3 * 60 * MINUTE, moveTo);
    }
    await openTeam(running, people, end, moveTo, origin);
    await foundCommunities(running, people, end, moveTo);
    await meetAcquaintances(running, people, end, moveTo);
  } finally {
    now = Date.now();
    await running.close();
  }
}

async function becomeContacts(people: People): Promise<void> {
  for (const name of NAMES) {
    for (const other of NAMES) {
      if (other !== name) await people[name]('POST', `/contacts/${people.ids[other]}`);
    }
  }
}

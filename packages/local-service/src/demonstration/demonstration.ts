import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { DAY, MINUTE } from '../core/time';
import { type LocalService, startLocalService } from '../index';
import { DIRECT, GROUP, type Line, PEOPLE, type PersonName } from './conversations';
import { paintLandscape } from './pictures';

/** The demonstration runs on this machine alone; its accounts are there to be tried. */
export const DEMONSTRATION_PASSWORD = 'nadri-demo';
export const DEMONSTRATION_EMAILS = Object.values(PEOPLE).map(({ username }) => emailOf(username));

const USUAL_PAUSE = 4;
/** The conversations end this long ago, so that the newest are from today or yesterday. */
const QUIET_TIME = 40 * MINUTE;

function emailOf(username: string): string {
  return `${username}@nadri.example`;
}

/** Fills a new data folder. It appears whole or not at all, also when the first start is interrupted. */
export async function fillWithDemonstration(dataFolder: string): Promise<void> {
  if (existsSync(dataFolder) && readdirSync(dataFolder).length > 0) return;
  const unfinished = `${resolve(dataFolder)}.unfinished`;
  rmSync(unfinished, { recursive: true, force: true });
  await playDemonstration(unfinished);
  rmSync(dataFolder, { recursive: true, force: true });
  renameSync(unfinished, dataFolder);
}

/**
 * A few people and their conversations. They sign up and write through the service itself, at times that lie in the
 * past; afterwards nothing tells their data from anybody else's.
 */
async function playDemonstration(dataFolder: string): Promise<void> {
  let now = Date.now();
  const running = await startLocalService({
    dataFolder,
    port: 0,
    clock: () => now,
    // Their clock jumps over days within one session.
    accessTokenSeconds: (60 * DAY) / 1000,
  });
  try {
    const end = now - QUIET_TIME;
    const moveTo = (time: number) => {
      now = time;
    };
    const people = await signUp(running, () => moveTo(end - 30 * DAY));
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
  } finally {
    now = Date.now();
    await running.close();
  }
}

// biome-ignore lint/suspicious/noExplicitAny: the service's own answers
type Ask = (method: string, path: string, body?: object) => Promise<any>;
type People = Record<PersonName, Ask> & { ids: Record<PersonName, string> };

async function signUp({ origin, dataFolder }: LocalService, atTheBeginning: () => void): Promise<People> {
  atTheBeginning();
  const names = Object.keys(PEOPLE) as PersonName[];
  const people = { ids: {} } as People;
  for (const name of names) {
    const { username, firstName, lastName, avatar } = PEOPLE[name];
    const { accessToken } = await askAs(origin)('POST', '/auth/register', {
      email: emailOf(username),
      password: DEMONSTRATION_PASSWORD,
      name: firstName,
      legalDocumentCodes: ['terms', 'personal-data-consent'],
    });
    const ask = askAs(origin, accessToken);
    people[name] = ask;
    people.ids[name] = (await ask('PATCH', '/users/me', { username, firstName, lastName })).id;
    await ask('POST', '/users/me/avatar', pictureForm(`${username}.png`, avatar()));
  }
  // Their addresses are confirmed as anybody's: by the code that each mail ends with.
  const mailbox = join(dataFolder, 'mail');
  for (const mail of readdirSync(mailbox)) {
    const token = readFileSync(join(mailbox, mail), 'utf8').trim().split('\n').at(-1);
    await askAs(origin)('POST', '/auth/verify-email', { token });
    rmSync(join(mailbox, mail));
  }
  for (const name of names) {
    for (const other of names)
      if (other !== name) await people[name]('POST', `/contacts/${people.ids[other]}`);
  }
  return people;
}

function askAs(origin: string, accessToken?: string): Ask {
  return async (method, path, body) => {
    const isForm = body instanceof FormData;
    const response = await fetch(origin + path, {
      method,
      headers: {
        ...(accessToken ? { Authorization: `Bearer ${accessToken}` } : {}),
        ...(isForm ? {} : { 'Content-Type': 'application/json' }),
      },
      body: isForm ? body : body ? JSON.stringify(body) : null,
    });
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${await response.text()}`);
    return response.json();
  };
}

/** Says the lines so that the last one falls on the given time. Everybody has read what came before their own words. */
async function play(
  people: People,
  chatId: string,
  lines: Line[],
  end: number,
  moveTo: (time: number) => void,
): Promise<void> {
  const pauses = lines.slice(1).map(({ after }) => (after ?? USUAL_PAUSE) * MINUTE);
  let time = end - pauses.reduce((sum, pause) => sum + pause, 0);
  const said: string[] = [];
  for (const [index, line] of lines.entries()) {
    if (index > 0) time += pauses[index - 1] ?? 0;
    moveTo(time);
    const speaker = people[line.from];
    const attachmentIds = line.picture
      ? [(await speaker('POST', `/chats/${chatId}/attachments`, uploadForm(line.picture))).attachment.id]
      : [];
    await speaker('PATCH', `/chats/${chatId}/read`, {});
    const { messageId } = await speaker('POST', `/chats/${chatId}/messages`, {
      text: line.text,
      contentFormat: line.isMarkdown ? 'markdown' : 'plain',
      clientMessageId: randomUUID(),
      attachmentIds,
      ...(line.answers ? { replyToMessageId: said.at(-line.answers) } : {}),
    });
    said.push(messageId);
    const message = `/chats/${chatId}/messages/${messageId}`;
    for (const [name, emoji] of Object.entries(line.reactions ?? {})) {
      await people[name as PersonName]('POST', `${message}/reactions`, { emoji });
    }
    if (line.isPinned) await speaker('POST', `${message}/pin`);
  }
}

function uploadForm({ name, view }: NonNullable<Line['picture']>): FormData {
  const form = new FormData();
  form.append('originalName', name);
  form.append('file', new Blob([new Uint8Array(paintLandscape(view))], { type: 'image/png' }), 'picture.png');
  for (const [field, value] of [
    ['displayMode', 'media'],
    ['width', '960'],
    ['height', '640'],
  ] as const) {
    form.append(field, value);
  }
  return form;
}

function pictureForm(name: string, bytes: Buffer): FormData {
  const form = new FormData();
  form.append('file', new Blob([new Uint8Array(bytes)], { type: 'image/png' }), name);
  return form;
}

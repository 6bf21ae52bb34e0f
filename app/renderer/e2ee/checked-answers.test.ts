/*
 * Runs CheckedAnswers against a fake service whose reply each test puts into respond. The read
 * helper notes in asked the name sent with a request, and readAndKeep reads an answer and then
 * accepts it for a device. These two steps are apart because a read merely makes an answer a
 * candidate, while keep makes it reusable for a later 304. The tests therefore look both at what
 * is returned and at whether a request carried a name.
 */
import { namedText, nameTag } from '@nadri/shared/e2ee/answer-name';
import { sha } from '@nadri/shared/e2ee/encoding';
import { beforeEach, expect, test } from 'vitest';
import type { ChatCryptoState, ChatRoster } from './chat-records';
import { type ChatAnswer, CheckedAnswers } from './checked-answers';

const rostersOf = (...versions: number[]) => versions.map((version) => ({ version })) as ChatRoster[];
const state = { groupId: 'group', members: { 0: 'laptop' }, sequence: 5 } as unknown as ChatCryptoState;

let answers: CheckedAnswers;
/** The names with which the service was asked. */
let asked: (string | undefined)[];
let respond: (tag?: string) => Promise<Response>;

beforeEach(() => {
  answers = new CheckedAnswers();
  asked = [];
});

const nameOf = async (answer: ChatAnswer) => nameTag(await sha(namedText(answer)));

async function whole(answer: ChatAnswer, tag?: string): Promise<Response> {
  return Response.json(answer, { headers: { ETag: tag ?? (await nameOf(answer)) } });
}

const unchanged = async (sequence?: number) =>
  new Response(null, { status: 304, headers: sequence ? { 'X-Nadri-Sequence': String(sequence) } : {} });

const read = (path = 'rosters', device = 'laptop') =>
  answers.read(
    device,
    path,
    (tag) => {
      asked.push(tag);
      return respond(tag);
    },
    async (response) => {
      if (!response.ok) throw new Error(String(response.status));
      return response.json();
    },
  );

/** As a device does it that finds nothing wrong. */
async function readAndKeep(answer: ChatAnswer, path?: string, device = 'laptop'): Promise<void> {
  respond = () => whole(answer);
  // The answer is found by object identity, so keep must get the very object that read returned,
  // not an equal one.
  answers.keep(device, (await read(path, device))!);
  asked = [];
}

test('what was checked is asked for by its name, and taken again when nothing has changed', async () => {
  await readAndKeep(rostersOf(1));
  respond = () => unchanged();
  expect(await read()).toEqual(rostersOf(1));
  respond = () => whole(rostersOf(2));
  expect(await read()).toEqual(rostersOf(2));
  // Version 2 was read but not kept, and reading it dropped version 1, so this request goes out
  // without a name.
  await read();
  const name = await nameOf(rostersOf(1));
  expect(asked).toEqual([name, name, undefined]);

  await readAndKeep(state, 'state');
  respond = () => unchanged(6);
  expect(await read('state')).toEqual({ ...state, sequence: 6 });
});

test.each<[string, () => Promise<unknown>]>([
  ['has never had', async () => {}],
  [
    'has not checked',
    async () => {
      respond = () => whole(rostersOf(1));
      await read();
    },
  ],
  [
    'has without a name',
    async () => {
      respond = async () => Response.json(rostersOf(1));
      answers.keep('laptop', (await read())!);
    },
  ],
  [
    'has under a name that is not its own',
    async () => {
      const tag = await nameOf(rostersOf(2));
      // The tag is that of version 2 over a body of version 1. The name computed from the body
      // differs, so keep finds nothing to store.
      respond = () => whole(rostersOf(1), tag);
      answers.keep('laptop', (await read())!);
    },
  ],
  ['has had as another device', () => readAndKeep(rostersOf(1), 'rosters', 'former laptop')],
])('nothing is believed when the service calls unchanged what the device %s', async (_, prepare) => {
  await prepare();
  asked = [];
  respond = () => unchanged();
  await expect(read()).rejects.toThrow('304');
  // The first 304 matches no kept answer, so the request is repeated without a name; the second
  // 304 goes to the reader, which throws.
  expect(asked).toEqual([undefined, undefined]);
});

test('what another account or a newer answer has replaced meanwhile is asked for anew', async () => {
  for (const replace of [
    () => readAndKeep(rostersOf(3), 'rosters', 'of Boris'),
    () => readAndKeep(rostersOf(2)),
  ]) {
    await readAndKeep(rostersOf(1));
    respond = async (tag) => {
      if (!tag) return whole(rostersOf(2));
      // This happens while the named request is under way. It sets respond itself, hence the
      // assignment after it.
      await replace();
      respond = () => whole(rostersOf(2));
      return unchanged();
    };
    expect(await read()).toEqual(rostersOf(2));
  }
});

test('a state whose sequence did not come is asked for anew', async () => {
  await readAndKeep(state, 'state');
  respond = (tag) => (tag ? unchanged() : whole({ ...state, sequence: 7 }));
  expect(await read('state')).toMatchObject({ sequence: 7 });
});

test('of many large channels, those are kept that were used last', async () => {
  // Two answers of 6,000 rosters make 12,000 and fit under the limit of 16,384; a third makes
  // 18,000, and the one used longest ago goes.
  const crowd = rostersOf(...Array(6_000).keys());
  for (const path of ['first', 'second']) await readAndKeep(crowd, path);
  respond = () => unchanged();
  // The 304 moves the first to the end, which leaves the second as the oldest.
  await read('first');
  await readAndKeep(crowd, 'third');
  respond = () => whole(crowd);
  for (const path of ['first', 'second', 'third']) await read(path);
  const name = await nameOf(crowd);
  expect(asked).toEqual([name, undefined, name]);
});

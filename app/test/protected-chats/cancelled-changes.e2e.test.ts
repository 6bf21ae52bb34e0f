import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { stopAt } from './interrupt';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
  chatId = await world.createGroup([anna, boris]);
});
afterAll(() => world.close());

test.each([
  ['right before it is encrypted', 1],
  ['while it is encrypted', 2],
])(
  'a deletion that its user takes back %s does not go out, and the chat goes on',
  async (_, lastQuestion) => {
    const messageId = await anna.transport.send(chatId, 'важное');
    let questions = 0;
    const isWanted = async () => ++questions < lastQuestion;
    await expect(anna.transport.action(chatId, 'delete', messageId, {}, isWanted)).rejects.toThrow(
      'отменена',
    );
    expect(questions).toBe(lastQuestion);
    await anna.transport.send(chatId, 'дальше');
    expect((await boris.read(chatId)).slice(-2)).toEqual(['важное', 'дальше']);
  },
);

test.each([
  ['has gone out before is no failure', 0],
  ['the service puts in another place than before is one', 1],
])('a deletion that is being cancelled and %s', async (_, shift) => {
  const messageId = await anna.transport.send(chatId, 'важное');
  const { fetch } = anna.services;
  const answers = new Map<string, () => void>();
  anna.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    const [name = ''] = /events$|cancel$/.exec(url) ?? [];
    if (init.method !== 'POST' || !name) return answer;
    await new Promise<void>((resolve) => answers.set(name, resolve));
    const body = (await answer.json()) as { sequence: number };
    return Response.json({ ...body, sequence: body.sequence + (name === 'cancel' ? shift : 0) });
  };
  const deleting = anna.transport.action(chatId, 'delete', messageId);
  await expect.poll(() => [...answers.keys()]).toEqual(['events']);
  const cancelling = anna.transport.cancelPending(chatId).then(
    () => 'no failure',
    (error: Error) => error.message,
  );
  await expect.poll(() => [...answers.keys()]).toEqual(['events', 'cancel']);
  answers.get('events')?.();
  await deleting;
  answers.get('cancel')?.();
  expect(await cancelling).toBe(shift ? 'SECURITY_CANCEL_ACCEPTED_BINDING' : 'no failure');
  anna.services.fetch = fetch;
});

test('a message that is forwarded again while its first copy is being taken back arrives', async () => {
  const targetId = await world.createGroup([anna, boris]);
  const messageId = await anna.transport.send(chatId, 'важное');
  const forward = () =>
    anna.transport.forward(chatId, messageId, targetId, { senderId: anna.userId, senderDisplayName: 'Анна' });
  const sending = stopAt(anna, /before POST .*events$/);
  const first = forward().catch((error: Error) => error.message);
  await sending.reached;
  const cancelling = stopAt(anna, /before POST .*cancel$/);
  const cancelled = anna.transport.cancelPending(targetId);
  await cancelling.reached;
  const second = forward();
  await Promise.race([second, new Promise((resolve) => setTimeout(resolve, 500))]);
  cancelling.goOn();
  expect(await cancelled).toBe('cancelled');
  sending.goOn();
  expect(await first).toBe('Отправка отменена.');
  await second;
  expect(await boris.read(targetId)).toEqual(['важное']);
});

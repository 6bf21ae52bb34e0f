/*
 * A participant resets her account twice, and only one of Anna's two computers compares the
 * resulting code. The laptop has seen the first reset, is revoked before the second and comes back
 * through a transfer. It must then read the whole history and be able to write, without comparing
 * codes itself.
 */
import { expect, test } from 'vitest';
import type { Installation } from './installation';
import { compareCodes, maintain, protect, resetAccount, trustOf } from './trusted-devices';
import { World } from './world';

/** Connects another computer by its codes, with the history. */
async function letIn(trusted: Installation, other: Installation): Promise<void> {
  const asking = trustOf(other);
  const deciding = trustOf(trusted);
  const request = await asking.createTransfer();
  // The pending list is read anew on each call, so finishAccepted gets the request as it stands
  // after the decision, not the copy from before it.
  const find = async () => (await deciding.pending()).find(({ id }) => id === request.id)!;
  await deciding.decide(await find(), true, await asking.fingerprint(request));
  await asking.initialize();
  const { confirmationCode } = await deciding.finishAccepted(await find());
  await asking.consumeTransfer(confirmationCode);
  await asking.initialize();
}

test('after two resets of a participant, a code that one computer has compared opens the chat on the other too', async () => {
  const world = await World.start();
  const [anna, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  await protect(anna);
  const chatId = await world.createGroup([anna, boris, clara]);
  const laptop = await world.addDevice(anna);
  // Each device gets two turns, since what one of them does in its turn may be what the other
  // needs in its next.
  for (const device of [anna, laptop, anna, laptop]) await maintain(device);
  await anna.transport.send(chatId, 'начало');
  expect(await laptop.read(chatId)).toEqual(['начало']);

  await resetAccount(world, clara);
  // The laptop sees the first new code, which nobody accepts.
  await laptop.read(chatId);
  await trustOf(anna).revokeDevice((await laptop.transport.identity()).id);
  // The old installation still serves here: resetAccount takes only the e-mail address from it to
  // sign in again, and compareCodes below only the userId.
  await resetAccount(world, clara);

  await compareCodes(anna, chatId, clara);
  await anna.transport.approveGroupReset(chatId, clara.userId);
  await anna.transport.send(chatId, 'с возвращением');

  await letIn(anna, laptop);
  for (const device of [anna, laptop, anna, laptop]) await maintain(device);
  // No compareCodes call is made on the laptop, so its trust in the new code has to come from
  // Anna's computer.
  expect(await laptop.read(chatId)).toEqual(['начало', 'с возвращением']);
  await laptop.transport.send(chatId, 'и от меня');
  expect(await anna.read(chatId)).toEqual(['начало', 'с возвращением', 'и от меня']);
  await world.close();
});

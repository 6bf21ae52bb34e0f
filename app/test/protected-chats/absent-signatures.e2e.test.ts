/*
 * Counts how often Anna's core signs while she writes to a group with twenty absent members. The
 * watch hook reports each step of her device, and the counter grows on signing steps. Afterwards
 * one guest gets keys, Anna resumes the enrollment, and that guest has to read both texts.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { expect, test } from 'vitest';
import { World } from './world';

const ABSENT = 20;

/** On a desktop each request for a signature starts a process, and everything else of the account waits for it. */
test('a message to a group in which many are absent costs few signatures, and they can read it later', async () => {
  const world = await World.start();
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const absent = await Promise.all(
    Array.from({ length: ABSENT }, async (_, index) => {
      const guest = world.install(await TestClient.register(world.service.origin, `Гость ${index}`));
      await guest.transport.registerFirstDevice();
      return guest;
    }),
  );
  const chatId = await world.createGroup([anna, boris, ...absent]);
  await anna.transport.send(chatId, 'раз');
  // The first message is already out, so whatever it signed stays out of the count.
  let signatures = 0;
  anna.watch = (step) => {
    if (step === 'core.sign') signatures++;
    return 'go on';
  };
  await anna.transport.send(chatId, 'два');
  anna.watch = () => 'go on';

  const [guest] = absent;
  await guest!.transport.ensureKeyPackage();
  await anna.transport.resumeEnrollment(chatId);
  expect(await guest!.read(chatId)).toEqual(['раз', 'два']);
  // One signature for each absent member would make 20; the limit lets at most 9 through.
  expect(signatures).toBeLessThan(ABSENT / 2);
  await world.close();
});

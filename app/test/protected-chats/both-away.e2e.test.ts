/*
 * Leaves an account's two computers closed for about three months while its chats go on, then
 * opens them one after the other. Meanwhile Boris writes, a new group is begun, keys run out and
 * Clara adds a device. Each computer must end with the complete history of both groups.
 */
import { expect, test, vi } from 'vitest';
import { maintain, protect } from './trusted-devices';
import { World } from './world';

const DAY = 86_400_000;

test('who was away for months finds everything, whichever computer is opened first', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  const world = await World.start({ accessTokenSeconds: 500 * 86_400 });
  const [boris, anna, clara] = await world.registerAll('Борис', 'Анна', 'Клара');
  for (const device of [boris, anna, clara]) await protect(device);
  const laptop = await world.addDevice(anna);
  const chatId = await world.createGroup([boris, anna, clara]);
  await boris.transport.send(chatId, 'до отпуска');
  for (const device of [anna, laptop]) expect(await device.read(chatId)).toEqual(['до отпуска']);

  const pass = (days: number) => void vi.advanceTimersByTime(days * DAY);
  // The jumps of 5, 30 and 60 days add up to 95.
  pass(5);
  await boris.transport.send(chatId, 'первая неделя');
  const begun = await world.createGroup([boris, anna]);
  await boris.transport.send(begun, 'новый чат');
  // The keys of the absent run out meanwhile, and their groups change.
  pass(30);
  await maintain(clara);
  await world.addDevice(clara);
  await boris.transport.send(chatId, 'второй месяц');
  pass(60);
  await boris.transport.send(chatId, 'четвёртый');

  for (const device of [anna, laptop]) {
    device.restart();
    // The first look at the chat may fail after so long; the computer must recover from that.
    await device.transport.history(chatId).catch(() => {});
    // The others are there, too.
    for (const one of [device, boris, device]) await maintain(one).catch(() => {});
    expect(await device.read(chatId)).toEqual(['до отпуска', 'первая неделя', 'второй месяц', 'четвёртый']);
    expect(await device.read(begun)).toEqual(['новый чат']);
  }
  await world.close();
});

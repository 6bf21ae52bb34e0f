/*
 * Loads one profile twice, lets a day pass on a fake clock, and loads it again with a changed
 * answer: a new name, a network failure or a 404.
 */
import { ApiError, type PublicProfile } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LinkedProfiles } from './linked-profiles';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const named = (displayName: string) => ({ id: 'a', username: 'anna', displayName }) as PublicProfile;

test.each([
  ['under a new name', async () => named('Анна Орлова'), 'Анна Орлова'],
  ['without a connection', () => Promise.reject(new TypeError('Failed to fetch')), 'Анна Соколова'],
  ['who is gone', () => Promise.reject(new ApiError('User not found', 404)), undefined],
])('a card shows a person %s as they are a day later', async (_, answer, name) => {
  const getByUsername = vi.fn(async () => named('Анна Соколова'));
  const profiles = new LinkedProfiles({ getByUsername });
  await profiles.load('anna');
  // Names are looked up in lower case, so this one is answered from memory.
  await profiles.load('Anna');
  expect(getByUsername).toHaveBeenCalledTimes(1);
  // Far beyond the ten minutes after which a profile is requested again.
  vi.advanceTimersByTime(24 * 3_600_000);
  getByUsername.mockImplementation(answer);
  expect((await profiles.load('anna'))?.displayName).toBe(name);
});

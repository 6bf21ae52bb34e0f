/*
 * Checks that LinkedProfiles asks for a profile again after a day, keeps the old name if that
 * request fails, and takes the new one when a later request succeeds. Fake timers let the days
 * pass at once.
 */
import type { PublicProfile } from '@nadri/api-client';
import { afterEach, expect, test, vi } from 'vitest';
import { LinkedProfiles } from './linked-profiles';

afterEach(() => vi.useRealTimers());

test('a card shows the new name of a person without a restart, and the old one without a connection', async () => {
  vi.useFakeTimers();
  const named = (displayName: string) => ({ id: 'a', username: 'anna', displayName }) as PublicProfile;
  const getByUsername = vi.fn(async () => named('Анна Соколова'));
  const profiles = new LinkedProfiles({ getByUsername });
  await profiles.load('anna');
  vi.advanceTimersByTime(24 * 3_600_000);
  // Overrides the mock for one call only.
  getByUsername.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect(await profiles.load('anna')).toMatchObject({ displayName: 'Анна Соколова' });
  vi.advanceTimersByTime(24 * 3_600_000);
  getByUsername.mockResolvedValueOnce(named('Анна Орлова'));
  expect(await profiles.load('anna')).toMatchObject({ displayName: 'Анна Орлова' });
});

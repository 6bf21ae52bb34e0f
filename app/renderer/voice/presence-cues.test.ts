/*
 * Leads one tracker through a row of presences and checks which comings and goings it reports.
 * Each step is compared with the one before it, so their order matters.
 */
import { expect, test } from 'vitest';
import type { VoiceParticipant } from '../core/realtime-events';
import { VoicePresenceTracker } from './presence-cues';

/** A question mark stands for somebody whose connection is lost. */
const channel = (channelId: string, ...names: string[]) => ({
  channelId,
  communityId: 'club',
  participants: names.map((name) => ({
    userId: name.replace('?', ''),
    reconnecting: name.endsWith('?'),
  })) as VoiceParticipant[],
});

test('notices who comes and goes, but not oneself, lost connections and channels that are new', () => {
  const tracker = new VoicePresenceTracker();
  // "boris?" has lost his connection and is no newcomer, but he is known from then on, so his
  // return without the mark is silent too.
  const steps: [ReturnType<typeof channel>, string][] = [
    [channel('workshop', 'anna', 'boris'), ''],
    [channel('workshop', 'anna', 'boris', 'vera'), 'joined'],
    [channel('workshop', 'anna', 'vera'), 'left'],
    [channel('workshop', 'vera', 'boris?'), ''],
    [channel('workshop', 'anna', 'vera', 'boris'), ''],
    [channel('workshop', 'anna', 'gleb', 'boris'), 'joined left'],
    [channel('store', 'anna', 'vera'), ''],
  ];
  for (const [presence, expected] of steps) {
    const { hasJoined, hasLeft } = tracker.update(presence, 'anna');
    expect([hasJoined && 'joined', hasLeft && 'left'].filter(Boolean).join(' ')).toBe(expected);
  }
  // Without the reset, Vera's absence from the same channel would count as leaving.
  tracker.reset();
  expect(tracker.update(channel('store', 'anna'), 'anna')).toEqual({ hasJoined: false, hasLeft: false });
});

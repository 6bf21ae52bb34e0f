/*
 * Checks over HTTP, with a clock that the test moves itself, that opening a stream session deletes
 * sessions older than a week together with their participants and records.
 */
import { expect, it } from 'vitest';
import { startTestService, TestClient } from '../testing/client';

it('deletes what was reported of a stream after a week', async () => {
  let now = Date.now();
  // Thirty days, so that the one login outlasts the eight days by which the clock moves.
  const accessTokenSeconds = 30 * 24 * 3600;
  const running = await startTestService({ clock: () => now, accessTokenSeconds });
  const anna = await TestClient.register(running.origin);
  // Adds one row to each of the three tables.
  const report = async () => {
    const { body } = await anna.post('/streaming-telemetry/sessions', { channelId: 'channel' });
    const path = `/streaming-telemetry/sessions/${body.streamSessionId}/participants/${body.participantId}`;
    expect((await anna.post(`${path}/batches`, { timeline: [{ sequence: 0 }] })).status).toBe(200);
  };
  const count = () =>
    ['streamSessions', 'streamParticipants', 'streamRecords'].map(
      (table) => running.service.database.all(`SELECT 1 FROM ${table}`).length,
    );
  await report();
  now += 6 * 24 * 3600_000;
  await report();
  expect(count()).toEqual([2, 2, 2]);
  now += 2 * 24 * 3600_000;
  // The first session is now eight days old and the second two, so opening the third leaves two.
  await report();
  expect(count()).toEqual([2, 2, 2]);
  await running.close();
});

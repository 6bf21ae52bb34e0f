/*
 * Drives the fault routes over HTTP against running test services, from ordered failures to a
 * start that must be refused.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { startTestService, TestClient } from '../testing/client';

// Runs even when the test fails, so a stubbed NODE_ENV cannot leak into later tests.
afterEach(() => vi.unstubAllEnvs());

it('takes orders for trouble in tests and nowhere else', async () => {
  const running = await startTestService();
  const anna = await TestClient.register(running.origin);
  await anna.connect();
  await anna.post('/faults', { path: '^/chats$', status: 503, times: 2 });
  const statuses = [];
  // The fault's count goes from 2 to 1 to 0 and it is then removed, so the third request reaches
  // the real route.
  for (let attempt = 0; attempt < 3; attempt++) statuses.push((await anna.get('/chats')).status);
  expect(statuses).toEqual([503, 503, 200]);
  await anna.post('/faults/cut-connections');
  await anna.next('realtime:ready');
  anna.disconnect();
  await running.close();

  const ordinary = await startTestService({ faults: false });
  expect((await new TestClient(ordinary.origin).post('/faults', { path: '.' })).status).toBe(404);
  await ordinary.close();

  vi.stubEnv('NODE_ENV', 'production');
  await expect(startTestService()).rejects.toThrow('only be switched on in tests');
});

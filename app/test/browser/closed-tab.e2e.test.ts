import { createServer, request as send } from 'node:http';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { keepRecoverySet, logIn } from '../support/application';
import { BrowserProfile } from './browser';

let service: LocalService;
let profile: BrowserProfile;
let line: ReturnType<typeof createServer>;
let origin: string;
/** How long answers to a renewal of the session are on their way. */
let answerMs = 0;
let renewed = () => {};

beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
  line = createServer((incoming, outgoing) => {
    const headers = { ...incoming.headers, ...(incoming.headers.origin && { origin: service.origin }) };
    const forwarded = send(service.origin + incoming.url, { method: incoming.method!, headers }, (answer) => {
      const isRenewal = incoming.url === '/auth/refresh';
      if (isRenewal) renewed();
      setTimeout(
        () => {
          outgoing.writeHead(answer.statusCode!, answer.headers);
          answer.pipe(outgoing);
        },
        isRenewal ? answerMs : 0,
      );
    });
    forwarded.on('error', () => outgoing.destroy());
    incoming.pipe(forwarded);
  });
  await new Promise<void>((resolve) => {
    line.listen(0, '127.0.0.1', resolve);
  });
  origin = `http://127.0.0.1:${(line.address() as { port: number }).port}`;
});
afterEach(async () => {
  await profile.remove();
  line.closeAllConnections();
  line.close();
  await service.close();
});

it('a tab that is closed while it still starts does not sign out the other one', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const context = await profile.start();
  const page = context.pages()[0]!;
  await page.goto(origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByText(anna.email, { exact: true }).waitFor();

  answerMs = 3_000;
  const reached = new Promise<void>((resolve) => {
    renewed = resolve;
  });
  const closed = await context.newPage();
  await closed.goto(origin);
  await reached;
  await closed.close();
  await new Promise((resolve) => setTimeout(resolve, 31_000));
  answerMs = 0;
  // As every few minutes.
  await page.evaluate("dispatchEvent(new Event('online'))");
  await new Promise((resolve) => setTimeout(resolve, 3_000));
  expect(await page.getByText('Сессия истекла').count()).toBe(0);
  expect(await page.getByText(anna.email, { exact: true }).count()).toBe(1);
});

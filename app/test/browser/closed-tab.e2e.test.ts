/*
 * Checks which session cookie the browser ends up with when the answer to a renewal comes late.
 * The pages reach the service through `line`, a small forwarding server that can hold such an
 * answer after the service has already renewed the session. A test waits for `renewed`, changes
 * something in the tabs and then emits `pass` to let the answer go.
 */
import { EventEmitter, once } from 'node:events';
import { createServer, request as send } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { logIn, waitUntil, workspaceMenu } from '../support/application';
import { BrowserProfile } from './browser';

let service: LocalService;
let profile: BrowserProfile;
/** Tells when the service has renewed the session, whose answer then waits for "pass". */
const renewals = new EventEmitter();
const line = createServer((incoming, outgoing) => {
  // The pages' origin is that of the forwarding server, so it is replaced with the service's own.
  const headers = { ...incoming.headers, ...(incoming.headers.origin && { origin: service.origin }) };
  const forwarded = send(
    service.origin + incoming.url,
    { method: incoming.method!, headers },
    async (answer) => {
      // `emit` returns true only if somebody listens, so a renewal is held just when a test waits
      // for it; others pass straight through.
      if (incoming.url === '/auth/refresh' && renewals.emit('renewed', answer.headers['set-cookie'])) {
        await once(renewals, 'pass');
      }
      outgoing.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(outgoing);
    },
  );
  // A broken connection to the service also ends the page's request, which would otherwise wait
  // on.
  forwarded.on('error', () => outgoing.destroy());
  incoming.pipe(forwarded);
});

beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
  await once(line.listen(0, '127.0.0.1'), 'listening');
});
afterEach(async () => {
  await profile.remove();
  // Connections that are kept alive would hold the server open, and it must listen again for the
  // next test.
  line.closeAllConnections();
  line.close();
  await service.close();
});

it('a tab that is closed while it still starts leaves the browser the cookie with which the others can go on', async () => {
  const origin = `http://127.0.0.1:${(line.address() as AddressInfo).port}`;
  const anna = await TestClient.register(service.origin, 'Анна');
  const context = await profile.start();
  const page = context.pages()[0]!;
  await page.goto(origin);
  await logIn(page, anna.email, PASSWORD);
  await workspaceMenu(page).waitFor();

  // Listens before the tab opens, or its renewal would pass unheld.
  const renewed = once(renewals, 'renewed');
  const closed = await context.newPage();
  await closed.goto(origin);
  // `once` gives the event's arguments as an array, and the first of them is the list of cookies.
  const [[cookie]] = await renewed;
  await closed.close();
  // Other requests of the tab are broken off by now.
  await page.waitForTimeout(3_000);
  renewals.emit('pass');
  await waitUntil('the browser has the new cookie', async () =>
    (await context.cookies()).some(({ name, value }) => cookie.startsWith(`${name}=${value};`)),
  );
  expect(await workspaceMenu(page).count()).toBe(1);
});

it('a renewal that another tab has overtaken with a sign-in does not bring back the cookie of whoever was there before', async () => {
  const origin = `http://127.0.0.1:${(line.address() as AddressInfo).port}`;
  const [anna, boris] = [
    await TestClient.register(service.origin, 'Анна'),
    await TestClient.register(service.origin, 'Борис'),
  ];
  const context = await profile.start();
  const [annasTab, borisTab] = [context.pages()[0]!, await context.newPage()];
  for (const page of [annasTab, borisTab]) {
    await page.goto(origin);
    await page.getByLabel('Электронная почта').waitFor();
  }
  await logIn(annasTab, anna.email, PASSWORD);
  await workspaceMenu(annasTab).waitFor();

  const renewed = once(renewals, 'renewed');
  // Makes Anna's tab renew its session, whose answer is then held while Boris signs in.
  await annasTab.evaluate("dispatchEvent(new Event('online'))");
  await renewed;
  await logIn(borisTab, boris.email, PASSWORD);
  await annasTab.getByLabel('Электронная почта').waitFor();
  renewals.emit('pass');
  // Leaves the late answer time to do its work. The reload then shows whose cookie the browser has
  // kept.
  await borisTab.waitForTimeout(3_000);
  await borisTab.reload();
  await workspaceMenu(borisTab).waitFor();
  expect(await borisTab.getByText('Анна', { exact: true }).count()).toBe(0);
});

import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService } from '@nadri/local-service/testing/client';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserRecords as Records } from '../../renderer/platform/browser/browser-records';
import { BrowserProfile } from './browser';
import { buildTestPages } from './test-pages';

declare const BrowserRecords: typeof Records;

let service: LocalService;
let page: Page;
const profile = new BrowserProfile();

beforeAll(async () => {
  const webFolder = await buildTestPages([join(import.meta.dirname, 'records-entry.ts')]);
  service = await startTestService({ webFolder });
  page = (await profile.start()).pages()[0]!;
  await page.goto(service.origin);
  await page.evaluate("import('/assets/records-entry.js')");
});
afterAll(async () => {
  await profile.remove();
  await service?.close();
});

const recordOf = (name: string) =>
  ({ id: name, publicKey: name, state: 'first', historyByChat: { chat: [{ messageId: name }] } }) as never;

test('an account stays readable when another one is used in the middle of its change', async () => {
  const stored = await page.evaluate(
    async ([anna, boris]) => {
      const records = new BrowserRecords();
      await records.write('boris', null, boris);
      const record = await records.write('anna', null, anna);
      await records.read('boris');
      await records.write('anna', record, { ...record, state: 'second' });
      return new BrowserRecords().read('anna');
    },
    [recordOf('anna'), recordOf('boris')] as [CryptoRecord, CryptoRecord],
  );
  expect(stored).toEqual({ ...(recordOf('anna') as object), state: 'second' });
});

test('a change of data that the browser has deleted meanwhile stores nothing', async () => {
  const [failure, stored] = await page.evaluate(async (vera) => {
    const records = new BrowserRecords();
    const record = await records.write('vera', null, vera);
    await new Promise((resolve, reject) => {
      const deletion = indexedDB.deleteDatabase('nadri-e2ee-v1');
      deletion.onsuccess = resolve;
      deletion.onerror = reject;
    });
    const error = await records.write('vera', record, { ...record, state: 'second' }).catch(String);
    return [error, await new BrowserRecords().read('vera')];
  }, recordOf('vera') as CryptoRecord);
  expect(failure).toContain('Secure storage has changed meanwhile');
  expect(stored).toBeNull();
});

test('what another tab has written is read without the rest of the history', async () => {
  const [pieces, found, stored] = await page.evaluate(async () => {
    const messages = (chat: string, count: number) =>
      Array.from({ length: count }, (_, index) => ({ messageId: `${chat} ${index}` }));
    const historyByChat = { long: messages('long', 5_000), short: messages('short', 10) };
    const record = { id: 'galya', publicKey: 'galya', state: 'first', historyByChat };
    const [one, other] = [new BrowserRecords(), new BrowserRecords()];
    let latest = await one.write('galya', null, record as never);
    await other.read('galya');
    const { subtle } = crypto;
    const { decrypt } = subtle;
    let decrypted = 0;
    subtle.decrypt = (...input) => {
      decrypted += 1;
      return decrypt.apply(subtle, input);
    };
    const { long, short } = latest.historyByChat!;
    const changed = { long: [...long!, { messageId: 'new' }], short: short!.slice(1), third: [] };
    latest = await one.write('galya', latest, { ...latest, historyByChat: changed } as never);
    const result = await other.read('galya');
    subtle.decrypt = decrypt;
    return [decrypted, result, latest];
  });
  // The record itself, and of either chat the block with the change.
  expect(pieces).toBe(3);
  expect(found).toEqual(stored);
});

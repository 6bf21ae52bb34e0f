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

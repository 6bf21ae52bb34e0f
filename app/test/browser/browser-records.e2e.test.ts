/*
 * Runs the browser's encrypted storage in a real page, on the real IndexedDB and Web Crypto. A
 * built entry module provides the two classes there, and each test hands `page.evaluate` a
 * function that works with them and returns plain data to compare. The tests share one page and
 * one database, so each uses ids of its own. A second `BrowserRecords` in the same page stands in
 * for another tab or a later start, since it has to read what is really stored.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService } from '@nadri/local-service/testing/client';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserCryptoStore as Store } from '../../renderer/platform/browser/browser-crypto-store';
import type { BrowserRecords as Records } from '../../renderer/platform/browser/browser-records';
import { uploadOf } from '../../src/e2ee/testing/message-cycle';
import { BrowserProfile } from './browser';
import { buildTestPages } from './test-pages';

/**
 * Only types for the functions that run in the page; in this process the two names don't exist.
 */
declare const BrowserRecords: typeof Records;
declare const BrowserCryptoStore: typeof Store;

let service: LocalService;
let page: Page;
const profile = new BrowserProfile();

beforeAll(async () => {
  const webFolder = await buildTestPages([join(import.meta.dirname, 'records-entry.ts')]);
  service = await startTestService({ webFolder });
  page = (await profile.start()).pages()[0]!;
  await page.goto(service.origin);
  // Passed as text, the import is resolved by the page against the service's address and not by
  // the test's own module loader.
  await page.evaluate("import('/assets/records-entry.js')");
});
afterAll(async () => {
  await profile.remove();
  // The pages are built before the service starts, so after a failed build there is none to close.
  await service?.close();
});

const recordOf = (name: string) =>
  ({ id: name, publicKey: name, state: 'first', historyByChat: { chat: [{ messageId: name }] } }) as never;

test('an account stays readable when another one is used in the middle of its change', async () => {
  const stored = await page.evaluate(
    async ([anna, boris]) => {
      // `write` takes the record that the change is based on, null for a new one, and then the
      // record to store.
      const records = new BrowserRecords();
      await records.write('boris', null, boris);
      const record = await records.write('anna', null, anna);
      // Turns the same instance to another account between reading Anna's record and changing it,
      // which is the case under test.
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
      // The deletion succeeds only when no connection to the database is open any more, so the one
      // that `records` has used must give way.
      const deletion = indexedDB.deleteDatabase('nadri-e2ee-v1');
      deletion.onsuccess = resolve;
      deletion.onerror = reject;
    });
    // The rejection becomes a string, because it is returned from the page as data along with the
    // result of the second read.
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
    // The other instance reads everything before the counting starts, so that later only what has
    // changed should need decrypting.
    await other.read('galya');
    const { subtle } = crypto;
    const { decrypt } = subtle;
    let decrypted = 0;
    // The original is called on `subtle` itself, as the browser's own methods refuse any other
    // receiver. The count covers the write as well as the read after it.
    subtle.decrypt = (...input) => {
      decrypted += 1;
      return decrypt.apply(subtle, input);
    };
    const { long, short } = latest.historyByChat!;
    // One message is added at the end of 5,000, one is taken from the front of 10, and an empty
    // chat appears. The empty one must not add to the three pieces expected below.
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

test('files that wait in one chat stay when those of another chat are through or given up', async () => {
  const uploads = [1, 2, 3].map((number) => {
    const clientEventId = randomUUID();
    return { ...uploadOf(number, randomUUID()), clientEventId };
  });
  const userId = randomUUID();
  // The function is sent to the page as source, so it can't reach variables around it; the ids and
  // uploads have to come in as arguments.
  const inPage = async ([userId, one, two, three]: [string, ...typeof uploads]) => {
    const store = new BrowserCryptoStore();
    const run = (op: string, input = {}) => store.invoke(userId, op, input);
    // Comes first, because the record that is read below must exist by then.
    await run('identity');
    for (const pending of [one, two, three]) await run('attachment_upload_set', { pending });
    // The first message has arrived, as the history says, and the second one is cancelled.
    const records = new BrowserRecords();
    const record = (await records.read(userId))!;
    const historyByChat = { [one!.chatId]: [{ messageId: one!.messageId }] };
    await records.write(userId, record, { ...record, historyByChat } as never);
    await run('attachment_upload_clear', { messageId: one!.messageId });
    await run('cancel_local_send', { chatId: two!.chatId, clientEventId: two!.clientEventId });
    const { pending } = await run('attachment_upload_get', { chatId: three!.chatId });
    const database = await new Promise<IDBDatabase>((resolve) => {
      const opening = indexedDB.open('nadri-e2ee-v1');
      opening.onsuccess = () => resolve(opening.result);
    });
    // Looks into the database itself, since `attachment_upload_get` tells only about the chat
    // asked for and not what the others have left behind.
    const keys = await new Promise<IDBValidKey[]>((resolve) => {
      const reading = database.transaction('identities').objectStore('identities').getAllKeys();
      reading.onsuccess = () => resolve(reading.result);
    });
    database.close();
    return [pending, keys.filter((key) => String(key).startsWith(`attachment:${userId}:`))];
  };
  const [waiting, kept] = await page.evaluate(inPage, [userId, ...uploads] as [string, ...typeof uploads]);
  expect(waiting).toEqual(uploads[2]);
  // Of the three uploads only the third still has its object stored, under a key made of the
  // user's id and the object's id.
  expect(kept).toEqual([`attachment:${userId}:${uploads[2]!.objects[0]!.envelope.objectId}`]);
});

test('withheld messages of an earlier version in another tab join those in blocks', async () => {
  const [left, before, after] = await page.evaluate(async () => {
    const withheld = (messageId: string) => ({ payload: { messageId } });
    const withheldMessages = { chat: [withheld('one')] };
    const record = { id: 'olga', publicKey: 'olga', state: 'first', withheldMessages } as never;
    await new BrowserRecords().write('olga', null, record);

    const database = await new Promise<IDBDatabase>((resolve) => {
      const opening = indexedDB.open('nadri-e2ee-v1');
      opening.onsuccess = () => resolve(opening.result);
    });
    // A new transaction each time: IndexedDB ends one as soon as it has no requests left, so it
    // wouldn't last through the decryption in between.
    const store = () => database.transaction('identities', 'readwrite').objectStore('identities');
    const stored = await new Promise<{ key: CryptoKey; iv: BufferSource; ciphertext: BufferSource }>(
      (resolve) => {
        const reading = store().get('olga');
        reading.onsuccess = () => resolve(reading.result);
      },
    );
    // AES-GCM checks the additional data too, so the id under which the record is stored must be
    // given exactly, both here and when encrypting again.
    const cipher = { name: 'AES-GCM', iv: stored.iv, additionalData: new TextEncoder().encode('olga') };
    const text = await crypto.subtle.decrypt(cipher, stored.key, stored.ciphertext);
    const secret = JSON.parse(new TextDecoder().decode(text));
    // That version takes over what it doesn't know.
    const changed = JSON.stringify({ ...secret, withheldMessages: { chat: [withheld('two')] } });
    const ciphertext = await crypto.subtle.encrypt(cipher, stored.key, new TextEncoder().encode(changed));
    await new Promise((resolve) => {
      // The store takes its key separately, so the changed record replaces the old one only when
      // put under the same id.
      store().put({ ...stored, ciphertext }, 'olga').onsuccess = resolve;
    });
    database.close();

    const records = new BrowserRecords();
    const first = await records.read('olga');
    await records.write('olga', first, { ...first!, state: 'second' });
    return [secret.withheldMessages, first, await new BrowserRecords().read('olga')];
  });
  const withheldMessages = { chat: [{ payload: { messageId: 'one' } }, { payload: { messageId: 'two' } }] };
  // The record itself no longer holds the withheld messages. So «two», written into it afterwards,
  // must be joined with «one» from the blocks, and both must outlast the next write.
  expect(left).toBeUndefined();
  expect([before, after]).toMatchObject([
    { state: 'first', withheldMessages },
    { state: 'second', withheldMessages },
  ]);
});

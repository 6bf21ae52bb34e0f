/*
 * Puts made-up messages straight into an account's stored record in the browser, without the
 * service. The record is read, changed in a working copy, and written back together with the one
 * that was read. The function is set on the global object so that a script evaluated in the page
 * can call it.
 */
import { type ApplicationEvent, recordApplications } from '@nadri/shared/e2ee/message-actions';
import { workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import { BrowserRecords } from '../renderer/platform/browser/browser-records';

/** Run by `browser.ts` inside the page: gives the account a history that it never received. */
async function addHistory(userId: string, chatIds: readonly string[], messages: number): Promise<void> {
  const records = new BrowserRecords();
  const stored = (await records.read(userId))!;
  const record = workingCopy(stored);
  for (const chatId of chatIds) {
    // The total is shared out evenly: 1,000 messages over 20 chats make 50 in each.
    const events = Array.from({ length: messages / chatIds.length }, (_, index): ApplicationEvent => {
      const payload = {
        contentVersion: 1 as const,
        clientEventId: crypto.randomUUID(),
        messageId: crypto.randomUUID(),
        chatId,
        senderUserId: userId,
        kind: 'message' as const,
        textSource: `Короткое сообщение номер ${index}`,
        contentFormat: 'plain' as const,
      };
      const sequence = index + 1;
      return { payload, senderDeviceId: record.id, senderUserId: userId, sequence, createdAt: '2026-01-01' };
    });
    recordApplications(record, chatId, events);
  }
  await records.write(userId, stored, record);
}

Object.assign(globalThis, { addHistory });

/*
 * Checks how records of unfinished work pass from one page to the next when something fails on the
 * way. Two PageRecords over one store play the page that ended and its successor.
 */
import { expect, test, vi } from 'vitest';
import { PlayedStore } from './composer/testing/played-store';
import { PageRecords } from './page-records';

test('of what a page has left, one thing that can not be taken over keeps nothing else waiting', async () => {
  const services = { userId: crypto.randomUUID(), runtime: new PlayedStore() };
  // No locks are given, so takeOver treats the other page as ended without asking.
  const [before, after] = [new PageRecords('changes', services), new PageRecords('changes', services)];
  const [bad, good] = [crypto.randomUUID(), crypto.randomUUID()];
  for (const id of [bad, good]) await before.write(id, { id, pageId: before.pageId });
  const takeOver = async (badChat: () => void) => {
    const taken: string[] = [];
    await after.takeOver(
      ({ id }) => void taken.push(id),
      async (record) => {
        if (record.id === bad) badChat();
        return record;
      },
    );
    return taken;
  };
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const broken = () => {
    throw new Error('its chat can not be read');
  };
  expect(await takeOver(broken)).toEqual([good]);
  // The bad record still carries the old page's id and is tried again; the good one now belongs to
  // this page and is skipped.
  expect(await takeOver(() => {})).toEqual([bad]);
  warn.mockRestore();
});

test('what has ended while the disk was full is not begun anew by the next page', async () => {
  const store = new PlayedStore();
  const services = { userId: crypto.randomUUID(), runtime: store };
  const [before, after] = [new PageRecords('changes', services), new PageRecords('changes', services)];
  const id = crypto.randomUUID();
  await before.write(id, { id, pageId: before.pageId });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Only writing fails; reading the journal still works.
  store.before = (operation) => {
    if (operation === 'set_draft_journal') throw new Error('ENOSPC');
  };
  await before.write(id, null);
  store.before = () => {};
  const taken = vi.fn();
  // This call stores the null that was held back. The page's own record is skipped, so nothing is
  // taken.
  await before.takeOver(taken);
  await before.allWritten;
  await after.takeOver(taken);
  expect(taken).not.toHaveBeenCalled();
  warn.mockRestore();
});

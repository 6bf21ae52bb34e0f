import type { ChatsClient } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../../content/message';
import type { ProtectedChats } from '../../../e2ee/protected-chats';
import { playDice } from '../../../testing/play-dice';
import { PlayedService } from '../testing/played-service';
import { noMessages, PLAIN, PlayedDisk, PlayedWindow, playLocks, SAFE } from '../testing/played-window';

// The windows of this test share it: one that is closed while it sends would keep the others waiting for ever.
vi.mock('../../../e2ee/crypto-activity', async (original) => {
  const activity = await original<typeof import('../../../e2ee/crypto-activity')>();
  return { ...activity, beginCryptoActivity: () => () => {} };
});

beforeEach(() => {
  vi.useFakeTimers();
  for (const name of ['error', 'warn'] as const) vi.spyOn(console, name).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Among them are those that have shown faults. */
const [FIRST_SEED, LAST_SEED] = [299, 326];
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** Its windows share a disk and a line. */
class Computer extends PlayedDisk {
  isOnline = true;
  readonly locks = playLocks();
}

/** Somebody writes to one chat in two tabs and on a phone, as the dice fall. Returns what became of the words. */
async function play(chat: string, seed: number) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]): Item => items[roll(items.length)]!;
  const service = new PlayedService();
  const { store } = service;
  service.store = (...draft) => {
    for (const { computer, page } of windows) {
      void sleep(20).then(() => computer.isOnline && page.hearOfDraft(chat));
    }
    return store.apply(service, draft);
  };
  let message = { id: 'm1', senderId: 'anna', text: 'опечатко', contentFormat: 'markdown' } as Message;

  const open = (computer: Computer) => {
    const edit = async (text: string) => {
      await sleep(5);
      if (!computer.isOnline) throw new TypeError('Failed to fetch');
      message = { ...message, text };
      return { editedAt: '2026-01-01T00:00:00.000Z' };
    };
    const page = new PlayedWindow(service, {
      ...{ disk: computer, line: computer, locks: computer.locks },
      messages: { ...noMessages, find: () => message },
      chatsApi: { editMessage: (_, __, text) => edit(text) } as Partial<ChatsClient>,
      protectedChats: {
        action: (...[, , , { textSource }]: [string, string, string, { textSource: string }]) =>
          edit(textSource),
      } as unknown as Partial<ProtectedChats>,
    });
    page.isTyping = false;
    page.composer(chat).show();
    return { computer, page };
  };
  const [desk, phone] = [new Computer(), new Computer()];
  const windows = [desk, desk, phone].map(open);
  let here = windows[0]!;
  await pause(1_000);

  const stateOf = ({ page }: typeof here) => page.composer(chat).state.getState();
  const composer = () => here.page.composer(chat);
  const look = () => {
    const { text, attachmentCaption, composerFiles, ...state } = stateOf(here);
    return { ...state, written: text + attachmentCaption, hasFiles: composerFiles.length > 0 };
  };
  const words: string[] = [];
  const sent: string[] = [];
  const givenUp: string[] = [];
  /** A computer without a connection may still show it, but nobody goes on with what they have sent. */
  const isSent = () => !look().editingMessageId && sent.some((word) => look().written.includes(word));
  const connect = (computer: Computer) => {
    computer.isOnline = true;
    service.encryptAgain(chat, computer.known);
    for (const one of windows) if (one.computer === computer) one.page.reconnect();
  };

  const steps = {
    write() {
      const { hasFiles, sending, draftConflict, editingMessageId, written } = look();
      if (isSent() || (hasFiles && sending) || (draftConflict && !editingMessageId)) return;
      const word = `<${words.length}>`;
      words.push(word);
      // At the end, or behind the first word.
      const text = roll(2) === 0 ? written + word : written.replace(/>|$/, `$&${word}`);
      if (hasFiles) composer().changeCaption(text, []);
      else here.page.write(chat, text);
    },
    send() {
      const { hasFiles, editingMessageId, written } = look();
      // Uploads of plain chats are played elsewhere.
      if (isSent() || (hasFiles && chat === PLAIN)) return;
      if (!editingMessageId) sent.push(...(written.match(/<\d+>/g) ?? []));
      void (hasFiles ? composer().sendAttachments(true) : composer().submit());
    },
    correct: () => windows.some((one) => stateOf(one).editingMessageId) || composer().startEdit(message),
    stopCorrecting() {
      if (look().editingMessageId) givenUp.push(look().written);
      composer().cancelEdit();
    },
    chooseFiles() {
      if (!windows.some((one) => stateOf(one).composerFiles.length > 0))
        composer().addFiles([new File(['x'], 'a')]);
    },
    closeFiles: () => composer().closeAttachments(),
    answer() {
      const { draftConflict, editingMessageId, hasFiles, written } = look();
      if (!draftConflict || editingMessageId || hasFiles) return;
      const isKept = roll(2) === 0;
      givenUp.push(isKept ? (draftConflict.value?.text ?? '') : written);
      composer().resolveDraftConflict(isKept);
    },
    goElsewhere() {
      // Else what is written elsewhere would wait below a caption that is still to come.
      if (!look().written) composer().closeAttachments();
      here.page.isTyping = false;
      here = any(windows);
      here.page.isTyping = true;
    },
    changeNetwork() {
      if (here.computer.isOnline) here.computer.isOnline = false;
      else connect(here.computer);
    },
    closeWindow() {
      // The tabs of a computer keep one record of a draft: until the service has it, another one may replace it.
      if (here.computer === desk && here.page.writing.drafts.store(chat)!.entry(chat).dirty) return;
      here.page.kill();
      const next = open(here.computer);
      windows[windows.indexOf(here)] = next;
      here = next;
    },
    restore() {
      if (chat === PLAIN) return;
      service.groupId = crypto.randomUUID();
      // The account has no other computer any more until that is let in again.
      for (const computer of [desk, phone]) computer.isOnline = false;
      connect(here.computer);
    },
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  const done: string[] = [];
  for (let count = 0; count < 20; count += 1) {
    const name = any([...names, 'write', 'write', 'write', 'goElsewhere'] as const);
    const ms = name === 'goElsewhere' ? 1_500 : any([0, 10, 60, 700, 5_000]);
    done.push(`${name} ${windows.indexOf(here)} ${ms}`);
    steps[name]();
    await pause(ms);
  }
  const rest = async () => {
    for (const computer of [desk, phone]) connect(computer);
    await pause(20_000);
  };
  await rest();
  const corrections = windows.map((one) => stateOf(one).text);
  for (const { page } of windows) {
    page.composer(chat).cancelEdit();
    page.composer(chat).closeAttachments();
  }
  await rest();
  const said = [message, ...service.messages].map(({ text }) => text).join();
  const fields = windows.map((one) => stateOf(one).text);
  const questions = windows.flatMap((one) => stateOf(one).draftConflict ?? []);
  for (const { page } of windows) page.kill();
  const kept = [
    said,
    ...fields,
    ...corrections,
    ...givenUp,
    ...questions.map(({ value }) => value?.text),
  ].join();
  const isAsked = questions.length > 0;
  return {
    done,
    lost: words.filter((word) => !kept.includes(word)),
    twice: words.filter((word) => [said, ...fields].some((text) => text.split(word).length > 2)),
    sentAndStillThere: fields.filter((text) => text && said.includes(text) && !isAsked),
    drafts: isAsked ? 1 : new Set(fields).size,
  };
}

test.each([PLAIN, SAFE])(
  'all words end in one draft or message, whatever their writer does: %s',
  async (chat) => {
    for (let seed = FIRST_SEED; seed <= LAST_SEED; seed += 1) {
      const { done, ...end } = await play(chat, seed);
      const good = { lost: [], twice: [], sentAndStillThere: [], drafts: 1 };
      expect({ seed, done, ...end }).toEqual({ seed, done, ...good });
    }
  },
);

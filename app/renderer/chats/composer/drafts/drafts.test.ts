import { ApiError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../../content/draft-value';
import type { Message } from '../../../content/message';
import { beginCryptoActivity } from '../../../e2ee/crypto-activity';
import type { ProtectedChats } from '../../../e2ee/protected-chats';
import { PlayedService } from '../testing/played-service';
import { noMessages, OTHER, PLAIN, PlayedDisk, PlayedWindow, SAFE } from '../testing/played-window';

/**
 * All windows of a test talk to this one object, which makes them devices of one account. It is
 * made anew before each test, so revisions and messages start afresh; tests that loop share it
 * between rounds and clear it themselves.
 */
let service: PlayedService;

beforeEach(() => {
  // Has to come before any window exists, since a timer that was set on the real clock would not
  // move with pause.
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  service = new PlayedService();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The message that the tests correct. Its text differs from the correction typed in correct(), so
 * a field that shows this text has lost the correction.
 */
const sent: Message = {
  id: 'm1',
  senderId: 'anna',
  text: 'опечатко',
  contentFormat: 'markdown',
  createdAt: '',
};

const [CLARA, EVA] = [crypto.randomUUID(), crypto.randomUUID()];

/** Long enough for drafts of both kinds to be written and read. */
const pause = (ms = 5_000) => vi.advanceTimersByTimeAsync(ms);

/**
 * Makes a window and gives it 20 ms to read what its disk holds. Tests about typing before that
 * read has ended call the PlayedWindow constructor themselves. Without a disk among the options
 * the window plays a device that has nothing of its own yet.
 */
async function open(options?: ConstructorParameters<typeof PlayedWindow>[1]): Promise<PlayedWindow> {
  const window = new PlayedWindow(service, options);
  await pause(20);
  return window;
}

/**
 * Runs work while the service can't be reached and lets it answer again after 1,000 ms of fake
 * time. The caller has to advance the clock past that, otherwise the service stays unreachable for
 * the rest of the test.
 */
function fail(work: () => void): void {
  service.isReachable = false;
  work();
  setTimeout(() => {
    service.isReachable = true;
  }, 1_000);
}

/**
 * Runs a test for a chat of each kind, since the two keep their drafts in different places on the
 * device. The label only fills the %s of the title, so the tests ignore their first argument.
 */
const both = test.each([
  ['plain', PLAIN],
  ['protected', SAFE],
]);

both('%s: what is written comes back after a kill, and on the other device', async (_, chat) => {
  const phone = await open();
  phone.write(chat, 'наб');
  phone.write(chat, 'набросок');
  // One millisecond is all the device gets before the kill, far less than the 5,000 ms that pause
  // grants for a round trip. The text therefore has to come from the disk.
  await vi.advanceTimersByTimeAsync(1);
  const again = await open({ disk: phone.kill() });
  await pause(50);
  expect(again.text(chat)).toBe('набросок');
  await pause(20_000);
  // Revision 1 shows that two keystrokes and a restart led to a single save. A second save of the
  // same text would have made it 2.
  expect(service.draft(chat)).toMatchObject({ revision: 1, value: { text: 'набросок' } });

  const laptop = await open();
  laptop.composer(chat).show();
  await pause();
  expect(laptop.text(chat)).toBe('набросок');
});

both('%s: a sent text leaves no draft anywhere, whenever the application is killed', async (_, chat) => {
  // Each number is the time in milliseconds between sending and the kill, and twice that passes
  // between typing and sending. With 300, the text is typed, sent after 600 ms, and the window
  // dies 300 ms later. The small values hit the steps of storing, the large ones the traffic with
  // the service.
  for (const moment of [0, 1, 4, 6, 11, 300, 1_500]) {
    const phone = await open();
    const before = service.messages.length;
    phone.write(chat, `слово ${moment}`);
    await pause(moment * 2);
    // Not awaited, so that the kill can fall into the middle of sending. The field must
    // nevertheless be empty as soon as the call returns, which the next line checks before any
    // time passes.
    void phone.composer(chat).submit();
    expect(phone.text(chat)).toBe('');
    await pause(moment);
    const again = await open({ disk: phone.kill() });
    await pause(40_000);
    // Killed before the device had it, the text is still written; it is never in both places.
    const texts = service.messages.slice(before).map(({ text }) => text);
    // Messages of this round and the field of the restarted window are put together, and exactly
    // one of them may hold the text. Two entries would mean it was sent and still stands there,
    // none that it was lost.
    expect([...texts, again.text(chat)].filter(Boolean)).toEqual([`слово ${moment}`]);
    expect(service.draft(chat).value?.text ?? '').toBe(again.text(chat));
    // Empties the chat for the next round, because the service lives on through the loop and a
    // remaining draft would show up in the next window.
    again.write(chat, '');
    await pause();
    again.kill();
  }
});

both('%s: typing on right after sending is no change by another device', async (_, chat) => {
  const phone = await open();
  phone.composer(chat).show();
  phone.write(chat, 'первое');
  await pause();
  await phone.composer(chat).submit();
  phone.write(chat, 'вто');
  // The second keystroke comes 7 ms after the first, while the work begun by sending and by the
  // first keystroke may still be under way. The phone must recognise the resulting changes at the
  // service as its own, or it would ask about a conflict with itself.
  await pause(7);
  phone.write(chat, 'второе');
  await pause(20_000);
  expect(phone.composer(chat).state.getState()).toMatchObject({ text: 'второе', draftConflict: null });
  expect(service.draft(chat).value?.text).toBe('второе');
  await phone.composer(chat).submit();
  await pause(20_000);
  expect(service.messages.map(({ text }) => text)).toEqual(['первое', 'второе']);
  expect(service.draft(chat).value).toBeNull();
});

both('%s: a draft whose response was lost causes no conflict', async (_, chat) => {
  const phone = await open();
  phone.composer(chat).show();
  // While this is set the service takes drafts in, but its answer doesn't arrive. The phone
  // therefore goes on from an outdated revision and must find out that the newer one is its own.
  service.isDeaf = true;
  phone.write(chat, 'раз');
  await pause();
  expect(phone.composer(chat).state.getState().draftError).toContain('только на устройстве');
  service.isDeaf = false;
  phone.write(chat, 'раз два');
  await pause();
  const state = phone.composer(chat).state.getState();
  expect(state).toMatchObject({ text: 'раз два', draftConflict: null, draftError: null });
  expect(service.draft(chat).value?.text).toBe('раз два');
});

both('%s: a text that another device has sent after a lost response is no draft again', async (_, chat) => {
  const [desk, phone] = [await open(), await open()];
  service.isDeaf = true;
  desk.write(chat, 'раз');
  await pause();
  service.isDeaf = false;
  // The desk never learnt that its draft was stored, yet the phone can read it and send it. When
  // the desk goes on trying, it must not put the text back as a new draft, so 30 seconds pass
  // before the check.
  phone.hearOfDraft(chat);
  await pause();
  await phone.composer(chat).submit();
  await pause(30_000);
  expect(service.messages.map(({ text }) => text)).toEqual(['раз']);
  expect([phone.text(chat), service.draft(chat).value]).toEqual(['', null]);
});

both('%s: a draft that the service has after all is not called unsaved', async (_, chat) => {
  const { saveDraft } = service;
  let fail = () => {};
  // The draft is stored first, then the answer is held back until the test calls fail, which here
  // hides the helper of the same name. Each save replaces fail, so a call rejects the answer to
  // the latest one.
  service.saveDraft = async (...draft) => {
    await saveDraft(...draft);
    return new Promise((_resolve, reject) => {
      fail = () => reject(new TypeError('Failed to fetch'));
    });
  };
  const phone = await open();
  const { state } = phone.composer(chat);
  const look = () => phone.composer(chat).show();
  phone.write(chat, 'раз');
  await pause();
  fail();
  await pause();
  expect(state.getState().draftError).toContain('только на устройстве');
  // Showing the composer again makes the window read the draft. It finds its own text at the
  // service and has to take the warning back, although the save itself was reported as failed.
  look();
  await pause();
  expect(state.getState().draftError).toBeNull();

  phone.write(chat, 'раз два');
  await pause();
  // Now the order is reversed: the window has already seen its text at the service when the
  // failure of the save comes in. Such a late failure must not bring the warning back.
  look();
  await pause();
  fail();
  await pause();
  expect(state.getState()).toMatchObject({ text: 'раз два', draftError: null });
});

both(
  '%s: a device that goes on with a draft causes no conflict, however late the first one hears',
  async (_, chat) => {
    const laptop = await open();
    const { saveDraft } = service;
    // The draft is at the service at once, but whoever saved it hears of that only 20 seconds
    // later. The laptop can thus read and continue the text while the phone still waits for the
    // answer to its own save.
    service.saveDraft = async (...draft) => {
      const answer = await saveDraft(...draft);
      await new Promise((resolve) => setTimeout(resolve, 20_000));
      return answer;
    };
    const phone = await open();
    phone.isTyping = false;
    phone.write(chat, 'начато');
    await pause();
    laptop.composer(chat).show();
    await pause();
    expect(laptop.text(chat)).toBe('начато');
    laptop.write(chat, 'начато и кончено');
    await pause();
    // The phone looks at the chat about 10 seconds after its save, before the answer is there. It
    // has to see the laptop's text as a continuation of its own, and the answer that comes
    // afterwards must not undo that.
    phone.composer(chat).show();
    await pause(20_000);
    const state = phone.composer(chat).state.getState();
    expect(state).toMatchObject({ text: 'начато и кончено', draftConflict: null });
  },
);

both(
  '%s: what is written right after a restart competes with nothing that this device had written',
  async (_, chat) => {
    const phone = await open();
    phone.write(chat, 'раз');
    await pause();
    service.isDeaf = true;
    // Clearing the field is a change too, and its answer is lost as well. The disk thus holds an
    // older revision than the service when the phone restarts.
    phone.write(chat, '');
    await pause();
    service.isDeaf = false;
    // Constructed without open(), so that no time passes between the start and the first
    // keystroke. The text is typed before the window can have compared its disk with the service.
    const again = new PlayedWindow(service, { disk: phone.kill() });
    again.write(chat, 'два');
    await pause(20_000);
    expect(again.composer(chat).state.getState()).toMatchObject({ text: 'два', draftConflict: null });
    expect(service.draft(chat).value?.text).toBe('два');
  },
);

both('%s: a draft that reaches the service after its message does not stay there', async (_, chat) => {
  const { saveDraft } = service;
  let arrive = () => {};
  // Here the draft itself is held back, not only the answer: nothing reaches the service until
  // arrive is called. That lets the save land after the message that was made from the same text.
  service.saveDraft = (...draft) =>
    new Promise((resolve) => {
      arrive = () => resolve(saveDraft(...draft));
    });
  const phone = await open();
  phone.write(chat, 'раз');
  await pause();
  await phone.composer(chat).submit();
  await pause();
  service.saveDraft = saveDraft;
  const again = await open({ disk: phone.kill() });
  await pause(20_000);
  arrive();
  await pause();
  // Shows that the situation has really come about: the late draft stands at the service although
  // its text has been sent. Only then does showing the composer have something to clear away.
  expect(service.draft(chat).value?.text).toBe('раз');
  again.composer(chat).show();
  await pause();
  expect([service.draft(chat).value, again.text(chat)]).toEqual([null, '']);
});

test('a text that is too long for the other devices stays in the composer alone', async () => {
  // The line has 15 characters with its line break, so the text is 105,000 characters long.
  // Revision 0 further down means that no save was ever accepted, while the field keeps the whole
  // text; a shorter text is then saved as revision 1.
  const log = 'строка журнала\n'.repeat(7_000);
  const phone = await open();
  phone.composer(SAFE).show();
  phone.write(SAFE, log);
  await pause(20_000);
  expect(service.draft(SAFE)).toMatchObject({ revision: 0, value: null });
  expect(phone.text(SAFE)).toBe(log);
  phone.write(SAFE, 'главное из журнала');
  await pause();
  expect(service.draft(SAFE)).toMatchObject({ revision: 1, value: { text: 'главное из журнала' } });
});

test('a draft that is encrypted again for other keys is no change by another device', async () => {
  // Stores the same value on top of the current revision under a new mutation id. The revision
  // moves on without the phone having done it, which looks like another device's change until the
  // texts are compared.
  const encryptAgain = () => {
    const { revision: baseRevision, value } = service.draft(SAFE);
    return service.saveDraft(SAFE, { baseRevision, mutationId: crypto.randomUUID(), value });
  };
  const phone = await open();
  phone.composer(SAFE).show();
  phone.write(SAFE, 'раз');
  await pause();
  void encryptAgain();
  phone.write(SAFE, 'раз два');
  await pause();
  expect(phone.composer(SAFE).state.getState()).toMatchObject({ text: 'раз два', draftConflict: null });
  expect(service.draft(SAFE).value?.text).toBe('раз два');

  // The same happens once more just before sending. The message must still end the draft, though
  // the draft carries a revision that the phone did not write.
  void encryptAgain();
  await phone.composer(SAFE).submit();
  await pause(20_000);
  phone.composer(SAFE).show();
  await pause();
  expect(service.messages.map(({ text }) => text)).toEqual(['раз два']);
  expect([service.draft(SAFE).value, phone.text(SAFE)]).toEqual([null, '']);
});

both('%s: of two devices that write at once the user decides, also after a restart', async (_, chat) => {
  const [phone, laptop] = [await open(), await open()];
  for (const window of [phone, laptop]) window.composer(chat).show();
  await pause();
  phone.write(chat, 'с телефона');
  laptop.write(chat, 'с ноутбука');
  await pause(3_000);
  // Which of the two loses the race is left open, so the test looks for the window that has been
  // asked and goes on with that one.
  const [other] = [phone, laptop].filter((window) => window.composer(chat).state.getState().draftConflict);
  const kept = other!.text(chat);
  // Sending is refused while the question is open, with the reason in sendFailure. Otherwise the
  // user would send one text without having decided about the other.
  await other!.composer(chat).submit();
  expect(other!.composer(chat).state.getState().sendFailure).toContain('другом клиенте');
  const again = await open({ disk: other!.kill() });
  await pause();
  expect(again.text(chat)).toBe(kept);
  again.composer(chat).resolveDraftConflict(true);
  await pause();
  expect(again.text(chat)).toBe(kept);
  expect(service.draft(chat).value?.text).toBe(kept);
});

both(
  '%s: a text stays until its user has said which one to keep, whatever happens elsewhere',
  async (_, chat) => {
    const [desk, phone] = [await open(), await open()];
    // One round of news: the step is taken on the phone, 5 seconds let it reach the service, then
    // the desk hears of it and gets 5 more to react.
    const elsewhere = async (step: () => unknown) => {
      void step();
      await pause();
      desk.hearOfDraft(chat);
      await pause();
    };
    desk.composer(chat).show();
    // The letters of this text also occur at the end of the first word of the phone's text.
    // Finding them there must not count as the phone having continued it, or the desk would lose
    // its text without an answer from the user.
    desk.write(chat, 'да');
    await pause();
    phone.composer(chat).show();
    await pause();
    await elsewhere(() => phone.write(chat, 'когда будешь?'));
    // Nobody is typing at the desk any more when the second text arrives. The question has to stay
    // and show the newer text; a window at rest must not simply take over what came in.
    desk.isTyping = false;
    await elsewhere(() => phone.write(chat, 'когда будешь дома?'));
    expect(desk.composer(chat).state.getState()).toMatchObject({
      text: 'да',
      draftConflict: { value: { text: 'когда будешь дома?' } },
    });
    await elsewhere(() => phone.composer(chat).submit());
    // With the phone's draft sent, nothing competes at the service any longer, but the user never
    // gave up the desk's text, so it stays.
    expect(desk.text(chat)).toBe('да');
  },
);

both(
  '%s: nobody is asked about a text any more that they have finished on another device',
  async (_, chat) => {
    const [desk, phone] = [await open(), await open()];
    desk.composer(chat).show();
    desk.write(chat, 'купить хлеб');
    await pause();
    phone.composer(chat).show();
    await pause();
    // This text begins with everything that stands at the desk. Once it is sent, the desk's words
    // are in the message, so its field empties and the question goes, in contrast to the test
    // before, where the texts had nothing to do with each other.
    phone.write(chat, 'купить хлеб и молоко');
    await pause();
    desk.hearOfDraft(chat);
    await pause();
    await phone.composer(chat).submit();
    await pause();
    desk.hearOfDraft(chat);
    await pause();
    expect(desk.composer(chat).state.getState()).toMatchObject({ text: '', draftConflict: null });
  },
);

test('a text about which an earlier version was asking is not replaced after the update', async () => {
  const [desk, phone] = [await open(), await open()];
  desk.composer(SAFE).show();
  desk.write(SAFE, 'купить хлеб');
  await pause();
  phone.composer(SAFE).show();
  await pause();
  phone.write(SAFE, 'позвонить маме');
  await pause();
  desk.hearOfDraft(SAFE);
  await pause();
  const disk = desk.kill();
  // Makes the stored record claim that it has nothing unsaved, although its text differs from the
  // one at the service. Going by the flag alone, the window would replace the text; it must ask.
  disk.store.drafts.entries[SAFE]!.dirty = false;
  const after = await open({ disk });
  after.composer(SAFE).show();
  await pause();
  expect(after.composer(SAFE).state.getState()).toMatchObject({
    text: 'купить хлеб',
    draftConflict: { value: { text: 'позвонить маме' } },
  });
});

both('%s: a text competes with no draft that another device has sent meanwhile', async (_, chat) => {
  const [phone, laptop] = [await open(), await open()];
  laptop.write(chat, 'ключи у');
  await pause();
  phone.composer(chat).show();
  await pause();
  phone.write(chat, 'молоток у Димы');
  // Enough for the text to get to the disk before the kill. The laptop then sends the draft that
  // this text was written over, so the restarted phone starts from a revision whose draft has
  // ended.
  await pause(1);
  const disk = phone.kill();
  await laptop.composer(chat).submit();
  await pause();
  const again = await open({ disk });
  again.composer(chat).show();
  await pause();
  const state = again.composer(chat).state.getState();
  expect(state).toMatchObject({ text: 'молоток у Димы', draftConflict: null });
  expect(service.draft(chat).value?.text).toBe('молоток у Димы');
});

both(
  '%s: what is written without a connection competes with no draft that another device sends meanwhile',
  async (_, chat) => {
    const laptop = await open();
    laptop.write(chat, 'ключи у');
    await pause();
    const { saveDraft } = service;
    let isOffline = false;
    // Only the saving of drafts fails; this replacement leaves reading and sending alone. The
    // laptop can therefore send its message while the phone's text is stuck on the device.
    service.saveDraft = async (...draft) => {
      if (isOffline) throw new TypeError('Failed to fetch');
      return saveDraft(...draft);
    };
    const phone = await open();
    phone.composer(chat).show();
    await pause();
    isOffline = true;
    phone.write(chat, 'молоток у Димы');
    await pause();
    await laptop.composer(chat).submit();
    await pause();
    isOffline = false;
    phone.reconnect();
    // The minute leaves room for the save to be tried again and for any wrongly raised question to
    // appear. Afterwards both texts must be messages, in the order in which they were sent.
    await pause(60_000);
    expect(phone.composer(chat).state.getState()).toMatchObject({
      text: 'молоток у Димы',
      draftConflict: null,
    });
    await phone.composer(chat).submit();
    await pause();
    expect(service.messages.map(({ text }) => text)).toEqual(['ключи у', 'молоток у Димы']);
  },
);

both(
  '%s: a text that is being saved competes with no draft that another device sends meanwhile, not even for a moment',
  async (_, chat) => {
    const laptop = await open();
    laptop.write(chat, 'ключи у');
    await pause();
    const { saveDraft } = service;
    // Adds a second to each save. The phone hears of the draft 500 ms after typing and sends at
    // 600 ms, so no save begun after the typing can have reached the service by then.
    service.saveDraft = async (...draft) => {
      await new Promise((resolve) => setTimeout(resolve, 1_000));
      return saveDraft(...draft);
    };
    const phone = await open();
    phone.composer(chat).show();
    await pause();
    const seen: unknown[] = [];
    // Collects each question as it is published. Looking at the state at the end would not do, as
    // a question that came up and went away again would go unnoticed, though the user would have
    // seen it.
    phone.composer(chat).state.subscribe(({ draftConflict }) => {
      if (draftConflict) seen.push(draftConflict);
    });
    await laptop.composer(chat).submit();
    phone.write(chat, 'молоток у Димы');
    await pause(500);
    phone.hearOfDraft(chat);
    await pause(100);
    await phone.composer(chat).submit();
    await pause(60_000);
    expect(phone.composer(chat).state.getState().sendFailure).toBeNull();
    expect(seen).toEqual([]);
  },
);

both(
  '%s: a text that another device has sent is not sent again where the answer was lost',
  async (_, chat) => {
    // Two rounds: first the phone stays open after the lost answer, then it is killed and comes
    // back from its disk. In both it must learn that its text has left as the laptop's message.
    for (const isClosed of [false, true]) {
      const phone = await open();
      phone.composer(chat).show();
      phone.write(chat, 'ключи у');
      await pause();
      service.isDeaf = true;
      phone.write(chat, 'ключи у Димы');
      await pause(3_000);
      service.isDeaf = false;
      const disk = isClosed ? phone.kill() : undefined;
      const laptop = await open();
      laptop.composer(chat).show();
      await pause(1_000);
      await laptop.composer(chat).submit();
      await pause();
      laptop.kill();
      // Taking the messages out with splice checks them and empties the list at once. Whatever is
      // in the list at the end of the round has been sent a second time by the phone.
      expect(service.messages.splice(0).map(({ text }) => text)).toEqual(['ключи у Димы']);

      const again = disk ? await open({ disk }) : phone;
      await pause();
      again.composer(chat).show();
      await pause(60_000);
      await again.composer(chat).submit();
      await pause();
      expect(service.messages).toEqual([]);
      again.kill();
    }
  },
);

test('a chosen reply outlives looking away, and a refresh that brings nothing', async () => {
  const phone = await open();
  phone.composer(PLAIN).show();
  await pause();
  const quote = { id: 'm1', senderId: 'boris', text: 'когда?', isDeleted: false };
  phone.composer(PLAIN).startReply('m1', quote);
  // In 40 seconds the window may read the draft again, and the service knows nothing of the reply.
  // The empty result must not wipe the choice.
  await pause(40_000);
  expect(phone.composer(PLAIN).state.getState().reply).toEqual({ messageId: 'm1', quote });
});

test('what is typed before anybody knows how the chat is protected becomes its draft', async () => {
  let reveal = () => {};
  const phone = new PlayedWindow(service, { modes: {} });
  // The mode of the chat stays unknown until reveal is called, which first sets the shared state
  // and then answers whoever is waiting.
  phone.modes.cryptoMode = () =>
    new Promise((resolve) => {
      reveal = () => {
        phone.modes.state.setState({ chatCryptoModes: { [SAFE]: 'e2ee_required' } });
        resolve('e2ee_required');
      };
    });
  phone.write(SAFE, 'уже пишу');
  await pause();
  // Until the mode is known the text may go neither to the service nor to the plain storage of the
  // disk, since a protected chat would then have left readable words there. It is kept in the
  // field alone.
  expect([service.draft(SAFE).value, phone.disk.length]).toEqual([null, 0]);
  reveal();
  await pause();
  expect(phone.text(SAFE)).toBe('уже пишу');
  expect(service.draft(SAFE).value?.text).toBe('уже пишу');
});

test('an expired session keeps what is written; a sign-out leaves nothing plain on the device', async () => {
  const phone = await open();
  phone.write(PLAIN, 'недописано');
  // Stopping is what an expired session does: the record stays on the disk, unsent, and starting
  // the same writing again sends it. Forgetting, further down, also removes the record.
  phone.stop();
  await pause();
  expect(service.draft(PLAIN).value).toBeNull();
  expect(phone.disk.length).toBe(1);
  const stop = phone.writing.start();
  await pause(20_000);
  expect(service.draft(PLAIN).value?.text).toBe('недописано');

  stop();
  await phone.writing.forget();
  expect(phone.disk.length).toBe(0);
  // A keystroke that arrives after the sign-out must not create the record anew.
  phone.write(PLAIN, 'поздно');
  expect(phone.disk.length).toBe(0);
  // Another user on the same disk, with a service of its own, so that a text in the field could
  // only have come from what was left on the device.
  const next = new PlayedWindow(new PlayedService(), { disk: phone.disk, userId: 'boris' });
  await pause();
  expect(next.text(PLAIN)).toBe('');
});

test('the last words before a sign-out come back, however busy the store was', async () => {
  const phone = await open();
  phone.write(SAFE, 'ключи');
  // No time passes between the two texts and the sign-out, so storing the first may still be going
  // on when the second comes. The sign-out has to wait for the latest text, not merely for the
  // write already begun.
  phone.write(SAFE, 'ключи у соседа');
  await phone.signOut();
  const next = await open({ disk: phone.disk });
  await pause();
  expect(next.text(SAFE)).toBe('ключи у соседа');
});

test('the last words are at the service before a sign-out, whatever goes on in the open chat', async () => {
  const window = await open();
  // Held open through the whole check, as by a chat that is busy. Writing the drafts must not wait
  // for it to end, or a sign-out would hang.
  const endActivity = beginCryptoActivity(service.userId);
  window.write(SAFE, 'молоко, хлеб');
  await pause();
  // A spy instead of an await: if the write did wait for the activity, the await would never
  // return, whereas the spy simply stays uncalled.
  const isWritten = vi.fn();
  void window.writing.drafts.write().then(isWritten);
  await pause(1_000);
  expect(isWritten).toHaveBeenCalled();
  expect(service.draft(SAFE).value?.text).toBe('молоко, хлеб');
  endActivity();
});

test('a chat that becomes protected keeps no plain draft', async () => {
  // Leaves two records on the disk, the draft and the correction in front of it. Both have to go
  // as soon as the mode changes; no time passes before the check.
  const phone = await correct(PLAIN);
  const { chatCryptoModes } = phone.modes.state.getState();
  phone.modes.state.setState({ chatCryptoModes: { ...chatCryptoModes, [PLAIN]: 'e2ee_enrolling' } });
  expect(phone.disk.length).toBe(0);
  // Ending the correction uncovers the draft beneath it, which must be gone from memory as well as
  // from the disk.
  phone.composer(PLAIN).cancelEdit();
  expect(phone.text(PLAIN)).toBe('');
});

test('a device that can not store says so and still sends', async () => {
  const disk = new PlayedDisk();
  disk.setItem = () => {
    throw new Error('QuotaExceededError');
  };
  const phone = await open({ disk });
  await pause();
  phone.write(OTHER, 'важное');
  expect(phone.composer(OTHER).state.getState()).toMatchObject({ draftDurable: false });
  expect(phone.composer(OTHER).state.getState().draftError).toContain('Не закрывайте приложение');
  await phone.composer(OTHER).submit();
  await pause();
  expect(service.messages).toMatchObject([{ text: 'важное' }]);
});

both('%s: what did not fit on the disk is there as soon as there is room', async (_, chat) => {
  const phone = await open();
  service.isReachable = false;
  const { disk } = phone;
  const { setItem } = disk;
  // Fills both places at once, the plain storage and the protected store, so that the test holds
  // for either kind of chat. With the service unreachable too, the text exists only in the open
  // window.
  disk.setItem = disk.store.before = () => {
    throw new Error('ENOSPC: no space left on device, write');
  };
  phone.write(chat, 'важное');
  await pause();
  expect(phone.composer(chat).state.getState().draftDurable).toBe(false);
  disk.store.before = () => {};
  disk.setItem = setItem;
  // Nothing is typed after the room has come back, so the window has to try again by itself within
  // these 30 seconds. The kill afterwards proves that the text really is on the disk.
  await pause(30_000);
  expect(phone.composer(chat).state.getState().draftDurable).toBe(true);
  expect((await open({ disk: phone.kill() })).text(chat)).toBe('важное');
});

test('a protected draft that neither the device nor the service could take is not called saved', async () => {
  const disk = new PlayedDisk();
  // Refuses just the one operation that stores drafts and lets the others through. Since the
  // service is unreachable as well, the milder notice that the text is on the device only would be
  // untrue.
  disk.store.before = (operation) => {
    if (operation === 'set_draft_journal') throw new Error('Защищённое локальное хранилище заполнено.');
  };
  const phone = await open({ disk });
  service.isReachable = false;
  phone.write(SAFE, 'важное');
  await pause();
  expect(phone.composer(SAFE).state.getState().draftError).toContain('Не удалось сохранить');
});

test('a plain draft that has no room on the device is not called saved once another one has', async () => {
  const disk = new PlayedDisk();
  const { setItem } = disk;
  disk.setItem = (key, text) => {
    // Only a record with the long text is refused. The other chat's draft is stored afterwards,
    // and that success must not clear the warning that belongs to this chat.
    if (text.includes('длинное')) throw new Error('QuotaExceededError');
    setItem(key, text);
  };
  const phone = await open({ disk });
  service.isReachable = false;
  phone.write(PLAIN, 'длинное');
  phone.write(OTHER, 'ок');
  await pause(1_000);
  expect(phone.composer(PLAIN).state.getState().draftError).toContain('Черновик не сохранён');
});

test('a draft of another form neither comes into the field nor stays on the device', async () => {
  const value = { text: 'набросок', contentFormat: 'plain', mentions: [], dismissedPreviewUrls: [] };
  // A value that is no object, a text that is no string, a list with a null in it and mentions
  // that are no list. Each is planted twice, first at the service and then on the disk, because
  // both are read by the window.
  for (const odd of [7, { ...value, text: {} }, { ...value, mentions: [null] }, { ...value, mentions: 1 }]) {
    service.store(PLAIN, 'other', odd as never);
    const phone = await open();
    phone.composer(PLAIN).show();
    await pause();
    const empty = { text: '', mentions: [] };
    expect(phone.composer(PLAIN).state.getState()).toMatchObject(empty);
    const disk = phone.kill();
    // The keys are searched by their ending, so the test doesn't depend on what comes before the
    // chat id.
    const key = Array.from({ length: disk.length }, (_, index) => disk.key(index)!).find((one) =>
      one.endsWith(PLAIN),
    )!;
    disk.setItem(key, JSON.stringify({ ...JSON.parse(disk.getItem(key)!), local: odd }));
    const again = await open({ disk });
    again.composer(PLAIN).show();
    await pause();
    expect(again.composer(PLAIN).state.getState()).toMatchObject(empty);
    // A malformed draft must not block the chat either: the next text replaces it at the service.
    again.write(PLAIN, 'новое');
    await pause();
    expect(service.draft(PLAIN).value?.text).toBe('новое');
    again.kill();
  }
});

test.each([
  ['plain', PLAIN, (office: PlayedWindow) => office.hearOfDraft(PLAIN)],
  ['protected', SAFE, (office: PlayedWindow) => office.hearOfDraft(SAFE)],
  ['protected, after a sleep', SAFE, (office: PlayedWindow) => office.reconnect()],
  ['plain, read at the second try', PLAIN, (office: PlayedWindow) => fail(() => office.hearOfDraft(PLAIN))],
  ['protected, read at the second try', SAFE, (office: PlayedWindow) => fail(() => office.reconnect())],
])('%s: what another computer has corrected goes out, not what stood here', async (_, chat, learn) => {
  const office = await open();
  const leave = office.composer(chat).show();
  office.write(chat, 'бюджет 100');
  await pause();
  // The office looks away but keeps running with its old text in memory. That text is what would
  // go out if the news from home were not taken in.
  leave();

  const home = await open();
  home.composer(chat).show();
  await pause();
  home.write(chat, 'бюджет 900, исправил');
  await pause();
  learn(office);
  // In the rows that use fail(), the first read finds the service unreachable for a second. The 20
  // seconds leave time for a second try, without which the old amount would be sent.
  await pause(20_000);

  office.composer(chat).show();
  await office.composer(chat).submit();
  await pause();
  expect(service.messages.map(({ text }) => text)).toEqual(['бюджет 900, исправил']);
});

both('%s: a reply chosen during an edit leaves what another device has written since', async (_, chat) => {
  const desktop = await open();
  const composer = desktop.composer(chat);
  composer.show();
  // From here the field holds the correction, and the draft waits beneath it. The phone's text has
  // to be taken into that hidden draft.
  composer.startEdit(sent);
  const phone = await open();
  phone.write(chat, 'написано в дороге');
  await pause();
  desktop.hearOfDraft(chat);
  await pause();
  // A reply belongs to the draft, not to the correction in the field. Choosing one changes the
  // draft while it is out of sight, and saving it must carry the phone's text along instead of the
  // older, empty one.
  composer.startReply('m2', { id: 'm2', senderId: 'boris', text: 'когда?', isDeleted: false });
  await pause();
  expect(service.draft(chat).value?.text).toBe('написано в дороге');
  composer.cancelEdit();
  const written = { text: 'написано в дороге', reply: { messageId: 'm2' } };
  expect(composer.state.getState()).toMatchObject(written);
});

both('%s: a kept draft of a chat that refuses is not read again and again', async (_, chat) => {
  const before = await open();
  before.write(chat, 'недописанное');
  await pause();
  const getDraft = vi.fn(async (_: string): Promise<never> => {
    throw new ApiError('Forbidden', 403);
  });
  service.getDraft = getDraft;
  const after = await open({ disk: before.kill() });
  // An hour of fake time. Retrying once a minute would make about 60 reads; fewer than 5 means
  // that the window gives up on a refusal. Reads of other chats are filtered out of the count.
  await pause(3_600_000);
  expect(getDraft.mock.calls.filter(([id]) => id === chat).length).toBeLessThan(5);
  expect(after.text(chat)).toBe('недописанное');
});

both(
  '%s: the draft of a chat that was deleted meanwhile is kept, but not sent again and again',
  async (_, chat) => {
    // Here saving is what fails, with an answer that repeating won't change. The text remains in
    // the field, and the general error message stays empty, so that a deleted chat doesn't trouble
    // the user everywhere.
    const saveDraft = vi.fn(async (): Promise<never> => {
      throw new ApiError('Чат не найден', 404);
    });
    service.saveDraft = saveDraft;
    const phone = await open();
    phone.write(chat, 'недописанное');
    await pause(3_600_000);
    expect(saveDraft.mock.calls.length).toBeLessThan(5);
    expect(phone.writing.drafts.state.getState().draftErrorMessage).toBeNull();
    expect(phone.text(chat)).toBe('недописанное');
  },
);

test.each(['after a restart', 'on another device'])(
  'what is being written to somebody stays theirs %s, whoever the service says is in the chat by then',
  async (where) => {
    const partners = (userId: string) => ({ partners: { [SAFE]: userId } });
    const before = await open(partners(CLARA));
    before.write(SAFE, 'тайна');
    before.write(SAFE, 'тайна для Клары');
    await pause();
    const disk = before.kill();
    // After a restart the addressee can come from the disk; on another device no disk is passed,
    // so it has to come with the draft from the service. The service now names Eva in both cases.
    const after = await open({ ...partners(EVA), ...(where === 'after a restart' && { disk }) });
    after.composer(SAFE).show();
    await pause();
    after.write(SAFE, 'тайна для Клары, и только для неё');
    await after.composer(SAFE).submit();
    after.write(SAFE, 'здравствуйте, Ева');
    await after.composer(SAFE).submit();
    const { items } = after.writing.outbox.state.getState();
    // The draft begun for Clara keeps her as its target even after more typing. Sending it ends
    // that bond, so the next text, begun afresh, goes to Eva.
    expect(items.map(({ targetUserId }) => targetUserId)).toEqual([CLARA, EVA]);
  },
);

/** A draft, and in front of it the begun correction of a sent message. */
async function correct(chat: string, options?: ConstructorParameters<typeof PlayedWindow>[1]) {
  const phone = await open(options);
  phone.write(chat, 'черновик');
  // Lets the draft reach the service before the correction begins, so tests can expect it there as
  // revision 1. The 10 ms after the correction are for the disk.
  await pause();
  phone.composer(chat).startEdit(sent);
  phone.write(chat, 'опечатка, и дальше');
  await pause(10);
  return phone;
}

both(
  '%s: the correction of a sent message comes back after a kill, on this device alone',
  async (_, chat) => {
    const disk = (await correct(chat)).kill();
    // Both ways of saving a correction, for plain and for protected chats, note the same pair of
    // id and text here, so one expectation serves both.
    const saved: unknown[] = [];
    const after = await open({
      disk,
      chatsApi: {
        editMessage: async (_chat, id, text) => {
          saved.push([id, text]);
          return { editedAt: '2026-01-01T00:00:00.000Z' } as never;
        },
      },
      protectedChats: {
        action: (async (...[, , id, { textSource }]: [string, string, string, { textSource: string }]) =>
          void saved.push([id, textSource])) as unknown as ProtectedChats['action'],
      },
    });
    const composer = after.composer(chat);
    composer.show();
    await pause(60_000);
    expect(composer.state.getState()).toMatchObject({ text: 'опечатка, и дальше', editingMessageId: 'm1' });
    // The correction is on the disk, so closing the window would lose nothing and it doesn't count
    // as unsaved.
    expect(after.writing.composers.state.getState().hasUnsaved).toBe(false);
    const laptop = await open();
    laptop.composer(chat).show();
    await pause();
    // Still revision 1 after more than a minute with the correction open: it never went to the
    // service as a draft, and the laptop sees only the draft beneath.
    expect([laptop.text(chat), service.draft(chat).revision]).toEqual(['черновик', 1]);

    await composer.submit();
    expect(saved).toEqual([['m1', 'опечатка, и дальше']]);
    expect(composer.state.getState()).toMatchObject({ text: 'черновик', editingMessageId: null });
    await pause();
    const last = await open({ disk: after.kill() });
    expect(last.composer(chat).state.getState()).toMatchObject({ text: 'черновик', editingMessageId: null });
  },
);

/**
 * What may have become of the message by the time the window is back: it is gone, it already says
 * what was typed, or it begins with what was typed and goes on. In each case there is nothing left
 * to correct.
 */
const ends: [string, Partial<Message>][] = [
  ['deleted', { text: null, isDeleted: true }],
  ['corrected in the same way', { text: 'опечатка, и дальше' }],
  ['corrected to the end in another tab', { text: 'опечатка, и дальше без них' }],
];
test.each(ends.flatMap(([end, fields]) => [PLAIN, SAFE].map((chat) => [end, chat, fields] as const)))(
  'an interrupted correction ends with a message that was %s meanwhile: %s',
  async (_, chat, fields) => {
    const disk = (await correct(chat)).kill();
    // At first the window can't find the message, as before the chat is loaded. That must not be
    // taken for a deletion, so the correction has to stay until the message is observed.
    let shown: Message | undefined;
    const after = await open({ disk, messages: { ...noMessages, find: () => shown } });
    const { state } = after.composer(chat);
    after.composer(chat).show();
    await pause();
    expect(state.getState().editingMessageId).toBe('m1');
    shown = { ...sent, ...fields };
    await after.writing.observeAccepted(chat, [shown]);
    expect(state.getState()).toMatchObject({ text: 'черновик', editingMessageId: null });
    await pause();
    const last = await open({ disk: after.kill() });
    expect(last.text(chat)).toBe('черновик');
  },
);

both(
  '%s: what is typed on after a restart outlives the answer to what was saved before it',
  async (_, chat) => {
    let shown = sent;
    const messages = { ...noMessages, find: () => shown };
    // A save whose answer never comes, so the kill surely falls between sending the correction and
    // hearing of it.
    const never = () => new Promise<never>(() => {});
    const phone = await correct(chat, {
      messages,
      chatsApi: { editMessage: never },
      protectedChats: { action: never },
    });
    void phone.composer(chat).submit();
    await pause(10);
    const after = await open({ disk: phone.kill(), messages });
    after.composer(chat).show();
    await pause();
    // The message now says what was saved before the restart, but the user has typed on. It holds
    // only the beginning of the correction, so the correction must go on; ending it would lose the
    // last words.
    shown = { ...sent, text: 'опечатка, и дальше' };
    after.write(chat, 'опечатка, и дальше без них');
    await pause();
    const last = await open({ disk: after.kill(), messages });
    last.composer(chat).show();
    await pause();
    expect(last.text(chat)).toBe('опечатка, и дальше без них');
  },
);

both('%s: a correction ends when it is cancelled, and with a sign-out', async (_, chat) => {
  // Both ways give the correction up for good, while the draft beneath it has to survive and be in
  // the field of the next window.
  const ends = [
    (phone: PlayedWindow) => phone.composer(chat).cancelEdit(),
    (phone: PlayedWindow) => phone.signOut(),
  ];
  for (const end of ends) {
    const phone = await correct(chat);
    await end(phone);
    await pause();
    const next = await open({ disk: phone.kill() });
    next.composer(chat).show();
    await pause();
    expect(next.composer(chat).state.getState()).toMatchObject({ text: 'черновик', editingMessageId: null });
  }
});

test('what is typed before the device has read the correction stays a draft, and the correction waits', async () => {
  const disk = (await correct(SAFE)).kill();
  // No time for reading the disk, so the window doesn't know of the correction when the first word
  // is typed. The word must become a draft and not be written into a correction that the user
  // can't see yet.
  const after = new PlayedWindow(service, { disk });
  const composer = after.composer(SAFE);
  const leave = composer.show();
  after.write(SAFE, 'привет');
  await pause();
  expect(composer.state.getState()).toMatchObject({ text: 'привет', editingMessageId: null });
  // Starting to correct the same message brings back the text kept on the disk, not the message's
  // own wording.
  composer.startEdit(sent);
  expect(after.text(SAFE)).toBe('опечатка, и дальше');
  const again = new PlayedWindow(service, { disk: after.kill() });
  leave();
  again.write(SAFE, 'привет!');
  await pause();
  again.composer(SAFE).show();
  // The second window has read its disk by now, and showing the composer puts the correction in
  // front. The draft typed meanwhile is still beneath it, as cancelling shows.
  expect(again.text(SAFE)).toBe('опечатка, и дальше');
  again.composer(SAFE).cancelEdit();
  expect(again.text(SAFE)).toBe('привет!');
});

test('a text outlives a newer draft that nobody can read any more', async () => {
  const phone = await open();
  phone.write(SAFE, 'ключи у');
  await pause();
  // A newer revision from elsewhere, made unreadable by the change of group on the next line. The
  // phone can't show it or ask about it, so its own text stays and is saved over it.
  service.store(SAFE, 'lost with its computer', { ...emptyDraftValue(), text: 'до кражи' });
  service.groupId = 'after the restore';
  phone.hearOfDraft(SAFE);
  await pause();
  expect(phone.text(SAFE)).toBe('ключи у');
  expect(service.draft(SAFE).value?.text).toBe('ключи у');
});

test('a text that competes with another one outlives it when nobody can read that any more', async () => {
  const [desk, phone] = [await open(), await open()];
  for (const window of [desk, phone]) window.composer(SAFE).show();
  desk.write(SAFE, 'ключи у');
  await pause();
  phone.hearOfDraft(SAFE);
  await pause();
  phone.write(SAFE, 'ключи у Димы');
  await pause();
  desk.hearOfDraft(SAFE);
  await pause();
  // The phone writes once more after the desk was asked, so the desk would have to read this newer
  // text to renew its question. After the change of group it can't, and a question without a
  // readable text is dropped in favour of what stands in the field.
  phone.write(SAFE, 'ключи у Димы и Оли');
  await pause();
  phone.kill();
  service.groupId = 'after the restore';
  desk.hearOfDraft(SAFE);
  await pause();
  expect(desk.composer(SAFE).state.getState()).toMatchObject({ text: 'ключи у', draftConflict: null });
});

test('whoever restores the account at two computers in turn is asked which of two texts to keep', async () => {
  const library = await open();
  service.isReachable = false;
  // Stays on the library's disk alone, because the service is unreachable until after the kill.
  // The two computers thus each hold a text that the other has never seen.
  library.write(SAFE, 'когда будешь?');
  await pause();
  const disk = library.kill();
  service.isReachable = true;
  const home = await open();
  home.write(SAFE, 'да');
  await pause();
  const ownDisk = home.kill();

  service.groupId = 'library';
  (await open({ disk })).composer(SAFE).show();
  await pause(20_000);
  service.groupId = 'home';
  // It is in the backup.
  ownDisk.known.add(service.draft(SAFE).mutationId);
  // Makes the library's draft readable at home, which otherwise could not be asked about it. As in
  // the test with the desk, the short text occurs inside the longer one by its letters alone.
  service.encryptAgain(SAFE, ownDisk.known);
  const again = await open({ disk: ownDisk });
  again.composer(SAFE).show();
  await pause(20_000);
  expect(again.composer(SAFE).state.getState()).toMatchObject({
    text: 'да',
    draftConflict: { value: { text: 'когда будешь?' } },
  });
  // The other computer sends its text, and has never seen this one.
  service.endDraft(SAFE, service.draft(SAFE));
  again.hearOfDraft(SAFE);
  await pause(120_000);
  // The competing draft has ended, and two minutes give the window every chance to draw the wrong
  // conclusion. Its own text was never in what was sent, so it stays.
  expect(again.text(SAFE)).toBe('да');
});

test.each(['before', 'while'])(
  'what another device has written %s files go out here stands in the field once they are out',
  async (when) => {
    const [desk, phone] = [await open(), await open()];
    const composer = desk.composer(PLAIN);
    composer.show();
    composer.addFiles([new File(['Итого: 100'], 'Смета.txt')]);
    // The phone first takes in what the service has, so that its text follows the current draft
    // and isn't itself a conflict.
    const writeElsewhere = async () => {
      phone.hearOfDraft(PLAIN);
      await pause();
      phone.write(PLAIN, 'купить хлеб');
      await pause();
    };
    if (when === 'before') await writeElsewhere();
    composer.changeCaption('Смета', []);
    await composer.sendAttachments(true);
    await pause();
    if (when === 'while') await writeElsewhere();
    desk.hearOfDraft(PLAIN);
    await pause();
    // The test takes the part of the upload: it asks for the version of the draft that leaves with
    // the files and reports that version as sent. Only this one may end; the phone's text is
    // another and has to appear in the field.
    const version = await desk.uploads[0]!.prepareDraft();
    if (version) desk.uploads[0]!.onDraftSent(version);
    await pause();
    expect(composer.state.getState()).toMatchObject({ text: 'купить хлеб', draftConflict: null });
  },
);

/*
 * Plays random steps of a user in two plain chats while the network comes and goes, then checks
 * that each file and word is found exactly once. `FilesWindow` carries out the steps and keeps the
 * books: `wanted` and `words` hold what has to turn up among the arrived messages, the failed
 * files or the fields. It reads a chat again when an upload completes, a message arrives or the
 * network returns, and passes what it read to `observeAccepted`. The last test fixes one order of
 * events: the answer is lost, the user discards, and a new window takes over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AttachmentUploadQueue } from '../../attachments/uploads/attachment-upload-queue';
import { playDice } from '../../testing/play-dice';
import { FileService } from './testing/file-service';
import { OTHER, PLAIN, type PlayedDisk, PlayedWindow } from './testing/played-window';

beforeEach(() => {
  vi.useFakeTimers();
  for (const name of ['error', 'warn'] as const) vi.spyOn(console, name).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const CHATS = [PLAIN, OTHER];
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** A window with two plain chats, and what its user does there. */
class FilesWindow extends PlayedWindow {
  private readonly queue: AttachmentUploadQueue;
  /** The names of files that are to arrive. */
  readonly wanted = new Set<string>();
  /** Everything that was written. */
  readonly words: string[] = [];
  /**
   * Numbers the files, so that each name is unique and a file that arrives twice can be noticed.
   */
  private chosen = 0;

  constructor(
    private readonly service: FileService,
    disk?: PlayedDisk,
  ) {
    // `this` can't be used before `super` has run, so the queue is a local first and becomes a
    // field afterwards.
    const { chatsApi, read } = service;
    const queue = new AttachmentUploadQueue({ chatsApi, uploadPart: async () => '' });
    super(service, { chatsApi, uploads: queue, newestMessages: read, ...(disk && { disk }) });
    this.queue = queue;
    queue.onCompleted(({ job }) => this.look(job.chatId));
    service.arrivedIn = (chatId) => void this.look(chatId);
  }

  /** Reads the chat's messages. */
  private async look(chatId: string): Promise<boolean> {
    // With the service out of reach there is nothing to observe. `changeNetwork` looks again once
    // it is back.
    const messages = await this.service.read(chatId).catch(() => null);
    if (messages) await this.writing.observeAccepted(chatId, messages);
    return !!messages;
  }

  private newFile(): File {
    this.chosen += 1;
    const file = new File(['x'], `file ${this.chosen}`);
    this.wanted.add(file.name);
    return file;
  }

  /**
   * Keeps what the field already holds, such as a text that was given back, and adds the new words
   * as a paragraph of their own. The test later splits at the same blank line to count them.
   */
  private writeBelow(text: string, words: string): string {
    this.words.push(words);
    return text ? `${text}\n\n${words}` : words;
  }

  private get jobs() {
    return this.queue.state.getState().jobs;
  }

  private notes(chatId: string) {
    return this.composer(chatId).state.getState().voiceNotes;
  }

  readonly steps = {
    sendFiles: (chatId: string) => {
      const composer = this.composer(chatId);
      const files = [this.newFile(), this.newFile()];
      composer.addFiles(files);
      // Read only after `addFiles`, as the caption may hold text by then, which must not be
      // overwritten.
      const { attachmentCaption } = composer.state.getState();
      // Names the first file, so that the test can tell whether a caption arrived with its own
      // files.
      composer.changeCaption(this.writeBelow(attachmentCaption, `about ${files[0]!.name}`), []);
      void composer.sendAttachments(true);
    },
    write: (chatId: string) => {
      // Until the dialog has closed, the text would be the caption.
      if (this.composer(chatId).state.getState().composerFiles.length > 0) return;
      // `words.length` is read before `writeBelow` adds to it, so the first text of a window is
      // 'word 0'. Captions count too: after one of them comes 'word 1'.
      void this.say(chatId, this.writeBelow(this.text(chatId), `word ${this.words.length}`));
    },
    speak: (chatId: string) =>
      this.composer(chatId).sendVoiceNote({ file: this.newFile(), duration: 1, waveform: [] }),
    repeat: (chatId: string) => {
      for (const { id } of this.notes(chatId)) this.composer(chatId).retryVoiceNote(id);
      for (const { id, files } of this.jobs) for (const file of files) this.queue.retryFile(id, file.id);
    },
    discard: (chatId: string) => {
      const { outbox } = this.writing;
      const unsent = outbox.itemsOf(chatId).find(({ state }) => state !== 'accepted');
      if (unsent) void outbox.discard(chatId, unsent.id);
      const failed = this.notes(chatId).find(({ error }) => error);
      if (failed) {
        // A discarded note must neither arrive nor be shown, so its name is no longer expected.
        this.wanted.delete(failed.note.file.name);
        this.composer(chatId).discardVoiceNote(failed.id);
      }
      const job = this.jobs.find((one) => one.chatId === chatId);
      if (!job) return;
      this.queue.cancel(job.id);
      // `cancel` may leave the job in the list, and then its files are still expected to arrive or
      // to be shown as failed.
      if (!this.jobs.includes(job)) for (const { file } of job.files) this.wanted.delete(file.name);
    },
    changeNetwork: () => {
      this.service.isReachable = !this.service.isReachable;
      if (!this.service.isReachable) return;
      this.reconnect();
      for (const chatId of CHATS) void this.look(chatId);
    },
  };

  /** The names of files that are shown as failed. */
  get failed(): string[] {
    const failedJobs = this.jobs.filter(({ status }) => status === 'error');
    const failedNotes = CHATS.flatMap((chatId) => this.notes(chatId)).filter(({ error }) => error);
    const files = [...failedJobs.flatMap((job) => job.files), ...failedNotes.map(({ note }) => note)];
    return files.map(({ file }) => file.name);
  }

  /** What stands in the fields, or below files that have failed. */
  get unsaid(): string[] {
    return [...CHATS.map((chatId) => this.text(chatId)), ...this.jobs.map(({ caption }) => caption)];
  }

  get isSending(): boolean {
    return CHATS.some((chatId) => this.writing.unconfirmed.isSending(chatId));
  }
}

test('whatever happens, each file and word arrives once, is shown as unsent or was discarded', async () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    // The service rolls the same dice as the steps, so a seed repeats the whole run.
    const roll = playDice(seed);
    const any = <Item>(items: readonly Item[]): Item => items[roll(items.length)]!;
    const service = new FileService(roll);
    const window = new FilesWindow(service);
    await pause(1_000);
    const done: string[] = [];
    for (let count = 0; count < 12; count += 1) {
      const name = any([
        'sendFiles',
        'write',
        'speak',
        'repeat',
        'discard',
        'changeNetwork',
        'changeNetwork',
      ] as const);
      // A pause of 0 starts the next step while the last one is still under way.
      const [chatId, ms] = [any(CHATS), any([0, 60, 700, 3_000])];
      // Becomes part of the compared objects, so a failure prints its steps: 'write 1 700' is a
      // text in `OTHER` followed by 700 ms.
      done.push(`${name} ${CHATS.indexOf(chatId)} ${ms}`);
      window.steps[name](chatId);
      await pause(ms);
    }
    // Each run ends with the service in reach and a minute for what is still on its way.
    if (!service.isReachable) window.steps.changeNetwork();
    await pause(60_000);
    const { arrived } = service;
    const { failed, wanted, isSending, words, unsaid } = window;
    const captioned = arrived.filter(({ text, files }) => text && files.length > 0);
    // Joins what arrived with what is still in a field or a caption, then cuts it into the single
    // words that the steps wrote.
    const said = [...arrived.map(({ text }) => text), ...unsaid].flatMap((text) => text.split('\n\n'));
    // The sorted lists keep duplicates: a file that both arrived and is shown as failed makes its
    // list longer than `wanted`. Of a caption only the last paragraph is compared, since older
    // text may stand above it. Something may still count as being sent only if a file has failed.
    expect({
      ...{ seed, done, isSending },
      captions: captioned.map(({ text }) => text.split('\n\n').at(-1)),
      files: [...arrived.flatMap(({ files }) => files), ...failed].sort(),
      words: said.filter(Boolean).sort(),
    }).toEqual({
      ...{ seed, done, isSending: failed.length > 0 },
      captions: captioned.map(({ files: [first] }) => `about ${first}`),
      files: [...wanted].sort(),
      words: words.sort(),
    });
    window.kill();
  }
});

test.each([
  ['speak', ''],
  ['sendFiles', 'about file 1'],
  ['write', 'word 0'],
] as const)(
  '%s: what was discarded after a lost answer is gone though it had arrived',
  async (send, text) => {
    const service = new FileService(() => 0);
    const window = new FilesWindow(service);
    await pause(1_000);
    // The answer is lost.
    service.arrivedIn = () => window.steps.changeNetwork();
    // `arrivedIn` now cuts the network off instead of reading the chat, so the message is stored
    // but the window doesn't learn of it.
    window.steps[send](PLAIN);
    await pause(1_000);
    window.steps.discard(PLAIN);
    await pause(1_000);
    // The text is back in the field at once, though the message can't be deleted before the
    // network returns.
    expect([service.arrived.length, window.text(PLAIN)]).toEqual([1, text]);
    // `kill` hands over the disk, so the second window has to finish the deletion from what the
    // first one stored.
    const later = new FilesWindow(service, window.kill());
    service.isReachable = true;
    await pause(60_000);
    // The message is gone from the service, and its text has come back once, not twice.
    expect([service.arrived, later.text(PLAIN)]).toEqual([[], text]);
    later.kill();
  },
);

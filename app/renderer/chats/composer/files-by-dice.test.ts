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
  private chosen = 0;

  constructor(
    private readonly service: FileService,
    disk?: PlayedDisk,
  ) {
    const { chatsApi, read } = service;
    const queue = new AttachmentUploadQueue({ chatsApi, uploadPart: async () => '' });
    super(service, { chatsApi, uploads: queue, newestMessages: read, ...(disk && { disk }) });
    this.queue = queue;
    queue.onCompleted(({ job }) => this.look(job.chatId));
    service.arrivedIn = (chatId) => void this.look(chatId);
  }

  /** Reads the chat's messages. */
  private async look(chatId: string): Promise<boolean> {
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
      composer.changeCaption(`about ${files[0]!.name}`, []);
      void composer.sendAttachments(true);
    },
    speak: (chatId: string) =>
      this.composer(chatId).sendVoiceNote({ file: this.newFile(), duration: 1, waveform: [] }),
    repeat: (chatId: string) => {
      for (const { id } of this.notes(chatId)) this.composer(chatId).retryVoiceNote(id);
      for (const { id, files } of this.jobs) for (const file of files) this.queue.retryFile(id, file.id);
    },
    discard: (chatId: string) => {
      const failed = this.notes(chatId).find(({ error }) => error);
      if (failed) {
        this.wanted.delete(failed.note.file.name);
        this.composer(chatId).discardVoiceNote(failed.id);
      }
      const job = this.jobs.find((one) => one.chatId === chatId);
      if (!job) return;
      this.queue.cancel(job.id);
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

  get isSending(): boolean {
    return CHATS.some((chatId) => this.writing.files.isSending(chatId));
  }
}

test('whatever happens, each file arrives once with its caption, is shown as failed or was discarded', async () => {
  for (let seed = 1; seed <= 250; seed += 1) {
    const roll = playDice(seed);
    const any = <Item>(items: readonly Item[]): Item => items[roll(items.length)]!;
    const service = new FileService(roll);
    const window = new FilesWindow(service);
    await pause(1_000);
    const done: string[] = [];
    for (let count = 0; count < 12; count += 1) {
      const name = any([
        'sendFiles',
        'speak',
        'repeat',
        'discard',
        'changeNetwork',
        'changeNetwork',
      ] as const);
      const [chatId, ms] = [any(CHATS), any([0, 60, 700, 3_000])];
      done.push(`${name} ${CHATS.indexOf(chatId)} ${ms}`);
      window.steps[name](chatId);
      await pause(ms);
    }
    if (!service.isReachable) window.steps.changeNetwork();
    await pause(60_000);
    const { arrived } = service;
    const { failed, wanted, isSending } = window;
    const captioned = arrived.filter(({ text }) => text);
    const captions = captioned.map(({ text }) => text);
    const said = [...captions, ...CHATS.flatMap((chatId) => window.text(chatId).split('\n\n'))];
    expect({
      ...{ seed, done, isSending, captions },
      files: [...arrived.flatMap(({ files }) => files), ...failed].sort(),
      saidTwice: said.filter((text, index) => text && said.indexOf(text) < index),
    }).toEqual({
      ...{ seed, done, isSending: failed.length > 0 },
      captions: captioned.map(({ files: [first] }) => `about ${first}`),
      files: [...wanted].sort(),
      saidTwice: [],
    });
    window.kill();
  }
});

test.each(['speak', 'sendFiles'] as const)(
  '%s: what was discarded is gone though it had arrived',
  async (send) => {
    const service = new FileService(() => 0);
    const window = new FilesWindow(service);
    await pause(1_000);
    // The answer is lost.
    service.arrivedIn = () => window.steps.changeNetwork();
    window.steps[send](PLAIN);
    await pause(1_000);
    expect([service.arrived.length, window.failed.length > 0]).toEqual([1, true]);
    window.steps.discard(PLAIN);
    await pause(1_000);
    expect(window.text(PLAIN)).toBe('');
    const later = new FilesWindow(service, window.kill());
    service.isReachable = true;
    await pause(60_000);
    expect([service.arrived, later.text(PLAIN)]).toEqual([[], send === 'speak' ? '' : 'about file 1']);
    later.kill();
  },
);

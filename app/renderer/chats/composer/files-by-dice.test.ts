import { ApiError, type ChatsClient, type SendMessageOptions } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AttachmentUploadQueue } from '../../attachments/uploads/attachment-upload-queue';
import { PlayedService } from './testing/played-service';
import { OTHER, PLAIN, PlayedWindow } from './testing/played-window';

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
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** The same numbers for the same seed. */
function playDice(seed: number): (sides: number) => number {
  let state = seed * 48_271;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

interface Arrived {
  readonly chatId: string;
  readonly text: string;
  readonly clientMessageId: string;
  readonly files: readonly string[];
}

/** The service, which also keeps files. What is under way when the line is cut is lost, be it a request or its answer. */
class FileService extends PlayedService {
  readonly arrived: Arrived[] = [];
  private readonly files = new Map<string, string>();

  constructor(
    private readonly roll: (sides: number) => number,
    private readonly tell: (message: Arrived) => void,
  ) {
    super();
  }

  async ask<T>(work: () => T): Promise<T> {
    const travel = async () => {
      await sleep([5, 40, 400, 2_000][this.roll(4)]!);
      if (!this.isReachable) throw new TypeError('Failed to fetch');
    };
    await travel();
    const answer = work();
    await travel();
    return answer;
  }

  readonly chatsApi = {
    uploadAttachment: (_: string, { name }: File) =>
      this.ask(() => {
        const id = crypto.randomUUID();
        this.files.set(id, name);
        return { attachment: { id } };
      }),
    deleteAttachment: (id: string) => this.ask(() => void this.files.delete(id)),
    sendMessage: (
      chatId: string,
      text = '',
      { clientMessageId = '', attachmentIds = [] }: SendMessageOptions,
    ) =>
      this.ask(() => {
        if (!this.arrived.some((one) => one.clientMessageId === clientMessageId)) {
          const files = attachmentIds.map((id) => this.files.get(id) ?? '');
          if (files.includes('')) throw new ApiError('An attachment is not available', 400);
          for (const id of attachmentIds) this.files.delete(id);
          const message = { chatId, text, clientMessageId, files };
          this.arrived.push(message);
          this.tell(message);
        }
        return { messageId: `server ${clientMessageId}` };
      }),
  } as unknown as ChatsClient;
}

/** Somebody sends files and voice notes to two plain chats, and takes some back, as the dice fall. */
async function play(seed: number) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]): Item => items[roll(items.length)]!;
  const service = new FileService(roll, async ({ chatId, clientMessageId }) => {
    await sleep(20);
    if (!service.isReachable) return;
    queue.acknowledge(clientMessageId, `server ${clientMessageId}`);
    await look(chatId);
  });
  const { chatsApi } = service;
  const queue = new AttachmentUploadQueue({ chatsApi, uploadPart: async () => '' });
  const window = new PlayedWindow(service, { chatsApi, uploads: queue });
  /** The window reads the chat's messages. */
  const look = async (chatId: string): Promise<boolean> => {
    const read = () => service.arrived.filter((one) => one.chatId === chatId);
    const messages = await service.ask(read).catch(() => null);
    const seen = messages?.map(({ clientMessageId }) => ({
      id: `server ${clientMessageId}`,
      clientMessageId,
    }));
    if (seen) await window.writing.observeAccepted(chatId, seen);
    return !!seen;
  };
  queue.onCompleted(({ job }) => look(job.chatId));
  await pause(1_000);

  const sent = new Set<string>();
  const jobs = () => queue.state.getState().jobs;
  const notes = (chatId: string) => window.composer(chatId).state.getState().voiceNotes;
  const failedNote = (chatId: string) => notes(chatId).find(({ error }) => error);
  let chosen = 0;
  const newFile = () => {
    chosen += 1;
    const name = `file ${chosen}`;
    sent.add(name);
    return new File(['x'], name);
  };
  /** What had arrived before without an answer stays, and the chat shows it. */
  const takenBack = ({ name }: File) => {
    if (!service.arrived.some(({ files }) => files.includes(name))) sent.delete(name);
  };
  const steps: Record<string, (chatId: string) => unknown> = {
    sendFiles(chatId) {
      const composer = window.composer(chatId);
      const files = [newFile(), newFile()];
      composer.addFiles(files);
      composer.changeCaption(`about ${files[0]!.name}`, []);
      return composer.sendAttachments(true);
    },
    speak: (chatId) => window.composer(chatId).sendVoiceNote({ file: newFile(), duration: 1, waveform: [] }),
    repeat(chatId) {
      const note = failedNote(chatId);
      if (note) window.composer(chatId).retryVoiceNote(note.id);
      for (const { id, files } of jobs()) for (const file of files) queue.retryFile(id, file.id);
    },
    discardNote(chatId) {
      const note = failedNote(chatId);
      if (!note) return;
      takenBack(note.note.file);
      window.composer(chatId).discardVoiceNote(note.id);
    },
    cancel() {
      const [job] = jobs();
      if (!job) return;
      queue.cancel(job.id);
      if (!jobs().includes(job)) for (const { file } of job.files) takenBack(file);
    },
    changeNetwork() {
      service.isReachable = !service.isReachable;
      if (!service.isReachable) return;
      window.reconnect();
      for (const chatId of CHATS) void look(chatId);
    },
  };
  const done: string[] = [];
  for (let count = 0; count < 12; count += 1) {
    const name = any([...Object.keys(steps), 'sendFiles', 'changeNetwork']);
    const [chatId, ms] = [any(CHATS), any([0, 60, 700, 3_000])];
    done.push(`${name} ${CHATS.indexOf(chatId)} ${ms}`);
    void steps[name]!(chatId);
    await pause(ms);
  }
  if (!service.isReachable) steps['changeNetwork']!(PLAIN);
  await pause(60_000);
  const failed = [
    ...jobs().flatMap(({ status, files }) => (status === 'error' ? files.map(({ file }) => file.name) : [])),
    ...CHATS.flatMap(notes).flatMap(({ error, note }) => (error ? [note.file.name] : [])),
  ];
  const isSending = CHATS.some((chatId) => window.writing.files.isSending(chatId));
  window.kill();
  return { done, sent: [...sent], arrived: service.arrived, failed, isSending };
}

test('whatever happens, each file arrives once with its caption or is shown as failed', async () => {
  for (let seed = 1; seed <= 500; seed += 1) {
    const { done, sent, arrived, failed, isSending } = await play(seed);
    const files = arrived.flatMap((message) => message.files);
    expect({ seed, done, files: [...files, ...failed].sort() }).toEqual({ seed, done, files: sent.sort() });
    for (const {
      text,
      files: [first],
    } of arrived)
      if (text) expect(text).toBe(`about ${first}`);
    expect({ seed, done, isSending }).toEqual({ seed, done, isSending: failed.length > 0 });
  }
});

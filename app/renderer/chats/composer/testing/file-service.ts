/*
 * Plays a chat service with attachments in memory: an upload puts a name under a new id, a send
 * turns such ids into the names on a stored message, and a deletion marks the message without
 * removing it. These requests and `read` go through `ask`, which can fail before or after the
 * work. Sent messages are kept apart from the inherited `messages` list, while drafts are ended
 * through the parent's `endDraft`.
 */
import { ApiError, type ChatsClient, type SendMessageOptions } from '@nadri/api-client';
import { PlayedService } from './played-service';

const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

interface Arrived {
  readonly id: string;
  readonly chatId: string;
  readonly text: string;
  readonly clientMessageId: string;
  readonly files: readonly string[];
  isDeleted?: boolean;
}

/** The service, which also keeps files. What is under way when the line is cut is lost, be it a request or its answer. */
export class FileService extends PlayedService {
  private readonly sent: Arrived[] = [];
  private readonly files = new Map<string, string>();
  /** Called with the chat of a new message. */
  arrivedIn = (_chatId: string): void => {};

  constructor(private readonly roll: (sides: number) => number) {
    super();
  }

  /** What people see in the chats. */
  get arrived(): readonly Arrived[] {
    return this.sent.filter(({ isDeleted }) => !isDeleted);
  }

  private async ask<T>(work: () => T): Promise<T> {
    const travel = async () => {
      // `roll(4)` must give a whole number from 0 to 3: a roll of 2 means 400 ms. Each request
      // rolls twice, once for each way.
      await sleep([5, 40, 400, 2_000][this.roll(4)]!);
      if (!this.isReachable) throw new TypeError('Failed to fetch');
    };
    await travel();
    const answer = work();
    await travel();
    return answer;
  }

  readonly read = (chatId: string) => this.ask(() => this.arrived.filter((one) => one.chatId === chatId));

  private accept(chatId: string, text: string, options: SendMessageOptions): Arrived {
    const { clientMessageId = '', attachmentIds = [], draftVersion } = options;
    const files = attachmentIds.map((id) => this.files.get(id) ?? '');
    // Checked before any id is used up, so a refused send leaves its other uploads in place.
    if (files.includes('')) throw new ApiError('An attachment is not available', 400);
    for (const id of attachmentIds) this.files.delete(id);
    const message = { id: `server ${clientMessageId}`, chatId, text, clientMessageId, files };
    this.sent.push(message);
    this.endDraft(chatId, draftVersion);
    this.arrivedIn(chatId);
    return message;
  }

  readonly chatsApi = {
    uploadAttachment: (_: string, { name }: File) =>
      this.ask(() => {
        const id = crypto.randomUUID();
        this.files.set(id, name);
        return { attachment: { id } };
      }),
    deleteAttachment: (id: string) => this.ask(() => void this.files.delete(id)),
    sendMessage: (chatId: string, text = '', options: SendMessageOptions) =>
      this.ask(() => {
        // Deleted messages are searched too, so a repeated `clientMessageId` gets the first id
        // again and neither revives the message nor spends its attachments twice.
        const known = this.sent.find((one) => one.clientMessageId === options.clientMessageId);
        return { messageId: (known ?? this.accept(chatId, text, options)).id };
      }),
    deleteMessage: (_: string, id: string) =>
      this.ask(() => {
        for (const one of this.sent) one.isDeleted ||= one.id === id;
      }),
  } as unknown as ChatsClient;
}

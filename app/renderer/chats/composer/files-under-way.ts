import { ApiError } from '@nadri/api-client';
import type { UnsentFiles } from '../../content/draft-value';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { ComposerState } from './composer';
import type { DraftStore } from './draft-store';
import type { SeenMessage } from './outbox-delivery-queue';

export interface FilesUnderWayServices {
  readonly protectedChats: Pick<ProtectedChats, 'unsentMessages' | 'localHistory'>;
  /** Reads a plain chat's newest messages from the service. */
  newestMessages(chatId: string): Promise<readonly SeenMessage[]>;
  /** Tell other tabs which files are still in a page. */
  readonly locks?: Pick<LockManager, 'request'>;
}

const lockOf = (messageId: string): string => `nadri-files-${messageId}`;

/**
 * The files and voice notes that one chat's composer sends. Only the page has them until they are stored for their upload,
 * so the device notes their names: if the application is closed before, the next start tells the user.
 */
export class FilesUnderWay {
  /** Those of this page, with what ends them. */
  private readonly own = new Map<string, { readonly store: DraftStore; readonly release: () => void }>();
  /** Those of an earlier page whose upload goes on by itself. */
  private readonly resumed = new Set<string>();
  private readonly checking = new Set<string>();
  private lost: readonly UnsentFiles[] = [];

  constructor(
    private readonly chatId: string,
    private readonly services: FilesUnderWayServices,
    private readonly show: (state: Partial<Pick<ComposerState, 'lostFiles' | 'filesUnderWay'>>) => void,
  ) {}

  begin(store: DraftStore, files: UnsentFiles): void {
    const { messageId } = files;
    if (this.own.has(messageId)) return;
    let release = () => {};
    const isOver = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.own.set(messageId, { store, release });
    this.publish();
    this.services.locks?.request(lockOf(messageId), () => isOver).catch(() => {});
    store.noteFiles(this.chatId, files);
  }

  /** They are sent, or their user has taken them back. */
  end(messageId: string): void {
    const own = this.own.get(messageId);
    if (!own) return;
    this.own.delete(messageId);
    this.publish();
    own.store.forgetFiles(this.chatId, messageId);
    own.release();
  }

  /** Looks what became of files that an earlier page was sending. */
  look(store: DraftStore): void {
    for (const { messageId, isProtected } of this.earlier(store)) {
      if (this.checking.has(messageId) || this.lost.some((files) => files.messageId === messageId)) continue;
      this.checking.add(messageId);
      this.check(store, messageId, isProtected)
        // The next look tries again.
        .catch(() => {})
        .finally(() => this.checking.delete(messageId));
    }
  }

  private earlier(store: DraftStore): UnsentFiles[] {
    const { unsentFiles = [] } = store.entry(this.chatId);
    return unsentFiles.filter(({ messageId }) => !this.own.has(messageId));
  }

  private async check(store: DraftStore, messageId: string, isProtected: boolean): Promise<void> {
    const { chatId, services } = this;
    // Another tab may still have them.
    await services.locks?.request(lockOf(messageId), async () => {});
    await store.forgetSentElsewhere(chatId, messageId);
    const find = () => this.earlier(store).find((files) => files.messageId === messageId);
    if (!find()) return;
    const isUnsent =
      isProtected && (await services.protectedChats.unsentMessages(chatId)).includes(messageId);
    if (!isUnsent) this.observeAccepted(store, await this.messages(isProtected));
    const files = find();
    if (!files) return;
    if (isUnsent) this.resumed.add(messageId);
    else {
      this.resumed.delete(messageId);
      this.lost = [...this.lost, files];
    }
    this.publish();
    if (isUnsent) this.takeCaption(store, files);
    else this.returnCaption(store, files);
  }

  private async messages(isProtected: boolean): Promise<readonly SeenMessage[]> {
    const { chatId, services } = this;
    if (isProtected) {
      const history = await services.protectedChats.localHistory(chatId);
      return history.map(({ messageId }) => ({ id: messageId }));
    }
    return services.newestMessages(chatId).catch((error) => {
      // The account has lost the chat.
      if (error instanceof ApiError && [403, 404].includes(error.status)) return [];
      throw error;
    });
  }

  /** Their upload goes on by itself, with the caption: as a draft it could be sent once more. */
  private takeCaption(store: DraftStore, { mutationId, ...files }: UnsentFiles): void {
    const { chatId } = this;
    if (!mutationId || store.entry(chatId).mutationId !== mutationId) return;
    store.noteFiles(chatId, { ...files, caption: store.value(chatId) });
    void store.releaseToOutbox(chatId, mutationId);
  }

  private returnCaption(store: DraftStore, { caption, ...files }: UnsentFiles): void {
    if (!caption) return;
    store.noteFiles(this.chatId, files);
    store.putBack(this.chatId, caption);
  }

  /** The chat shows these messages: the caption of one that an earlier page was sending is no draft any more. */
  observeAccepted(store: DraftStore, messages: readonly SeenMessage[]): void {
    for (const { messageId, mutationId } of this.earlier(store)) {
      const isThis = ({ id, clientMessageId }: SeenMessage) =>
        id === messageId || clientMessageId === messageId;
      if (!messages.some(isThis)) continue;
      this.forget(store, messageId);
      if (mutationId) void store.releaseToOutbox(this.chatId, mutationId);
    }
  }

  /** The user has cancelled what the chat was sending, also from an earlier page. */
  cancelled(store: DraftStore): void {
    for (const files of this.earlier(store)) {
      this.returnCaption(store, files);
      this.forget(store, files.messageId);
    }
  }

  /** The user knows that they are lost. */
  forgetLost(store: DraftStore): void {
    for (const { messageId } of this.lost) this.forget(store, messageId);
  }

  private forget(store: DraftStore, messageId: string): void {
    store.forgetFiles(this.chatId, messageId);
    this.resumed.delete(messageId);
    this.lost = this.lost.filter((files) => files.messageId !== messageId);
    this.publish();
  }

  private publish(): void {
    this.show({
      filesUnderWay: this.own.size + this.resumed.size,
      lostFiles: this.lost.flatMap(({ names }) => names),
    });
  }
}

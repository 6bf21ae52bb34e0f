import type { UnsentFiles } from '../../content/draft-value';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { ComposerState } from './composer';
import type { DraftStore } from './draft-store';
import { withTextBelow } from './drafts';
import type { SeenMessage } from './outbox-delivery-queue';

export interface FilesUnderWayServices {
  readonly protectedChats: Pick<ProtectedChats, 'unsentMessages' | 'localHistory'>;
  /** Tell other tabs which files are still in a page. */
  readonly locks?: Pick<LockManager, 'request'>;
}

const lockOf = ({ messageId }: UnsentFiles): string => `nadri-files-${messageId}`;

/**
 * The files and voice notes that one chat's composer sends. Only the page has them until they are stored for their upload,
 * so the device notes their names: if the application is closed before, the next start tells the user.
 */
export class FilesUnderWay {
  /** Those of this page, with what ends them. */
  private readonly own = new Map<string, { readonly store: DraftStore; readonly release: () => void }>();
  private readonly checked = new Set<string>();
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
    this.show({ filesUnderWay: this.own.size });
    this.services.locks?.request(lockOf(files), () => isOver).catch(() => {});
    store.noteFiles(this.chatId, files);
  }

  /** They are sent, or their user has taken them back. */
  end(messageId: string): void {
    const own = this.own.get(messageId);
    if (!own) return;
    this.own.delete(messageId);
    this.show({ filesUnderWay: this.own.size });
    own.store.forgetFiles(this.chatId, messageId);
    own.release();
  }

  /** Looks what became of files that an earlier page was sending. */
  look(store: DraftStore): void {
    for (const files of store.entry(this.chatId).unsentFiles ?? []) {
      const { messageId } = files;
      if (this.own.has(messageId) || this.checked.has(messageId)) continue;
      this.checked.add(messageId);
      this.check(store, files).catch((error) => {
        this.checked.delete(messageId);
        console.warn('[composer] nobody knows yet what became of files', error);
      });
    }
  }

  private async check(store: DraftStore, files: UnsentFiles): Promise<void> {
    const { chatId, services } = this;
    const { messageId } = files;
    // Another tab may still have them.
    await services.locks?.request(lockOf(files), async () => {});
    if (!(await store.readFiles(chatId)).some((one) => one.messageId === messageId)) return;
    if (files.isProtected) {
      const { protectedChats } = services;
      if ((await protectedChats.unsentMessages(chatId)).includes(messageId)) {
        this.takeCaption(store, files);
        return;
      }
      const history = await protectedChats.localHistory(chatId);
      if (history.some((message) => message.messageId === messageId)) {
        this.observeAccepted(store, [{ id: messageId }]);
        return;
      }
    }
    this.setLost([...this.lost, files]);
  }

  /** Their upload goes on by itself, with the caption: as a draft it could be sent once more. */
  private takeCaption(store: DraftStore, { mutationId, ...files }: UnsentFiles): void {
    const { chatId } = this;
    if (!mutationId || store.entry(chatId).mutationId !== mutationId) return;
    store.noteFiles(chatId, { ...files, caption: store.value(chatId) });
    void store.releaseToOutbox(chatId, mutationId);
  }

  /** The chat shows these messages: the caption of one that an earlier page was sending is no draft any more. */
  observeAccepted(store: DraftStore, messages: readonly SeenMessage[]): void {
    const { chatId } = this;
    for (const { messageId, mutationId } of store.entry(chatId).unsentFiles ?? []) {
      if (this.own.has(messageId) || !messages.some(({ id }) => id === messageId)) continue;
      store.forgetFiles(chatId, messageId);
      if (mutationId) void store.releaseToOutbox(chatId, mutationId);
    }
  }

  /** The user has cancelled what the chat was sending, also from an earlier page. */
  cancelled(store: DraftStore): void {
    const { chatId } = this;
    for (const { messageId, caption } of store.entry(chatId).unsentFiles ?? []) {
      if (this.own.has(messageId)) continue;
      store.forgetFiles(chatId, messageId);
      const written = store.value(chatId);
      if (caption) store.edit(chatId, written.text ? withTextBelow(written, caption) : caption);
    }
  }

  /** The user knows that they are lost. */
  forgetLost(store: DraftStore): void {
    for (const { messageId } of this.lost) store.forgetFiles(this.chatId, messageId);
    this.setLost([]);
  }

  private setLost(lost: readonly UnsentFiles[]): void {
    this.lost = lost;
    this.show({ lostFiles: lost.flatMap(({ names }) => names) });
  }
}

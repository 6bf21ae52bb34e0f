import { time } from '@nadri/api-client/reading';
import { MAX_MESSAGE_LENGTH } from '@nadri/shared/chat/outbox-state';
import { emptyDraftValue } from '../../content/draft-value';
import type { Message } from '../../content/message';
import { readMentions } from '../../content/peer-records';
import { UserError } from '../../core/user-error';
import { interruptedText, userErrorMessage, withoutPromise } from '../../core/user-error-message';
import { errorText, isOnItsWay } from '../../e2ee/transport-errors';
import type { ComposerState } from './composer';
import type { ComposerServices } from './composer-services';
import { editKey } from './drafts/drafts';
import {
  type ComposedText,
  composeText,
  draftOf,
  textTooLongText,
  type Written,
  writtenIn,
  writtenOf,
} from './written';

const notSavedText = 'Не удалось сохранить изменения';
const textNeededText = 'Текст можно очистить только у сообщения с вложением';

interface Correction {
  /** As it was before the edit or after the last save. */
  message: Message;
  written: Written;
  /** What the message may say by now: as it was, and as it was saved since, whether or not the service has answered. */
  versions: readonly string[];
  isSaving: boolean;
}

/** The corrections of a chat's sent messages. The open one stands in the text field, and the draft waits behind it. */
export class Corrections {
  current: Correction | null = null;

  constructor(
    private readonly chatId: string,
    private readonly services: ComposerServices,
    private readonly changed: (also?: Pick<ComposerState, 'composerError'>) => void,
  ) {}

  start(message: Message): void {
    // Something typed at once may have kept it out of the field.
    const kept = this.current ? null : this.kept;
    const isSame = kept?.message.id === message.id && !kept.isOver;
    this.open(message, isSame ? kept.written : writtenIn(message), isSame ? kept.versions : undefined);
  }

  private open(message: Message, written: Written, versions: readonly string[] = [message.text ?? '']): void {
    this.current = { message, written, versions, isSaving: false };
    this.changed({ composerError: null });
  }

  write(correction: Correction, written: Written): void {
    correction.written = written;
    this.keep(correction);
    this.changed({ composerError: null });
  }

  /** The device keeps it apart from the chat's draft. */
  private keep({ message, written, versions: editedVersions }: Omit<Correction, 'isSaving'>): void {
    const { linkPreview: _, nadriLinkPreview: __, ...editedMessage } = message;
    this.store?.edit(editKey(this.chatId), { ...draftOf(written), editedMessage, editedVersions });
  }

  private get store() {
    return this.services.drafts.store(this.chatId);
  }

  /** With the message as it is now, if it is loaded. */
  private get kept() {
    const value = this.store?.value(editKey(this.chatId));
    if (!value?.editedMessage) return null;
    const { id, text } = value.editedMessage;
    const message = this.services.messages(this.chatId).find(id) ?? value.editedMessage;
    const written = writtenOf(value);
    const versions = [text ?? '', ...(value.editedVersions ?? [])];
    const isSaved = isSame(message, written, composeText(written));
    // Another tab may have saved more than this one has read.
    const isOver = !!message.isDeleted || isSaved || !versions.includes(message.text ?? '');
    return { message, written, versions, isOver };
  }

  /** Goes on with one that the end of the application has interrupted, unless the message has changed since. */
  resume(): void {
    const { kept } = this;
    if (!kept) return;
    if (this.current) this.current.message = kept.message;
    else this.open(kept.message, kept.written, kept.versions);
    if (kept.isOver) this.end();
  }

  end(): void {
    if (!this.current) return;
    this.current = null;
    this.store?.edit(editKey(this.chatId), emptyDraftValue());
    this.changed({ composerError: null });
  }

  /** Resolves with true if it ends with that. */
  async save(correction: Correction): Promise<boolean> {
    if (correction.isSaving) return false;
    const { message, written } = correction;
    const composed = composeText(written);
    const { text } = composed;
    const isMissing = !text && !message.attachments?.length;
    if (isMissing || text.length > MAX_MESSAGE_LENGTH) {
      this.changed({ composerError: isMissing ? textNeededText : textTooLongText });
      return false;
    }
    if (!isSame(message, written, composed)) {
      correction.isSaving = true;
      correction.versions = [...correction.versions, text];
      // The application may close before the answer.
      this.keep(correction);
      this.changed({ composerError: null });
      try {
        correction.message = await this.send(message, written, composed);
      } catch (error) {
        this.failed(correction, message, withoutPromise(error));
        return false;
      } finally {
        correction.isSaving = false;
        this.changed();
      }
    }
    // What was typed meanwhile is not saved yet.
    if (this.current !== correction || correction.written.text !== written.text) return false;
    this.end();
    return true;
  }

  private failed(correction: Correction, message: Message, error: unknown): void {
    if (this.current === correction) {
      this.changed({ composerError: `${notSavedText}. ${userErrorMessage(error)}` });
      return;
    }
    this.noteUnsaved(message);
    const isTakenBack = errorText(error) === interruptedText;
    if (!isTakenBack) this.services.messages(this.chatId).showActionError(notSavedText, error);
  }

  /** The message is as it was. Opened again meanwhile, its new text would count as saved. */
  private noteUnsaved(message: Message): void {
    if (this.current?.message.id === message.id) this.current.message = message;
  }

  /** Shows the new text at once, and the old one again if the service refuses it. Returns the message with the new text. */
  private async send(
    message: Message,
    written: Written,
    { text, mentions, linkPreviewDisabled }: ComposedText,
  ): Promise<Message> {
    const { chatId } = this;
    const { contentFormat } = written;
    const { chatsApi, modes, protectedChats, refreshChat, messages, assertMayWrite } = this.services;
    const { id } = message;
    const shown = messages(chatId);
    const named = mentions.map((mention) => ({
      ...mention,
      displayText: text.slice(mention.start, mention.start + mention.length),
    }));
    const fields = { text, contentFormat, linkPreviewDisabled, isEdited: true, mentions: named };
    const isCancelled = shown.watchCancellation();
    const takeBack = shown.change(id, fields);
    return shown.inOrder(id, async () => {
      // If that one was refused, the change which was made on top of it is gone as well.
      takeBack();
      if (isCancelled()) throw new UserError(interruptedText);
      const undo = shown.change(id, fields);
      try {
        await assertMayWrite?.(chatId);
        if ((await modes.cryptoMode(chatId)) === 'legacy_plain') {
          const format = [contentFormat, linkPreviewDisabled] as const;
          const answer = await chatsApi.editMessage(chatId, id, text, mentions, ...format);
          shown.change(id, {
            editedAt: time(answer.editedAt),
            mentions: answer.mentions ? readMentions(answer.mentions) : named,
          });
        } else {
          const change = { textSource: text, contentFormat, linkPreviewDisabled };
          await protectedChats.action(chatId, 'edit', id, change, async () => !isCancelled());
          refreshChat(chatId);
        }
      } catch (error) {
        if (!isOnItsWay(error)) {
          undo();
          throw isCancelled() ? new UserError(interruptedText) : error;
        }
        void shown.followEdit(message, undo, error, isCancelled).then(() => {
          if (shown.find(id)?.text !== message.text) return;
          this.noteUnsaved(message);
          // Its author finds the text again when they edit the message next.
          if (!this.current) this.keep({ message, written, versions: [] });
        });
      }
      return { ...message, ...fields };
    });
  }
}

const isSame = (message: Message, { contentFormat }: Written, composed: ComposedText): boolean =>
  composed.text === (message.text ?? '') &&
  contentFormat === message.contentFormat &&
  composed.linkPreviewDisabled === (message.linkPreviewDisabled ?? false);

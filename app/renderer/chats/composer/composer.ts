import type { ContentFormat, Mention, ReplyQuote } from '@nadri/api-client';
import type { StoreApi } from 'zustand/vanilla';
import type { DraftServerState, DraftValue } from '../../content/draft-value';
import type { Message } from '../../content/message';
import type { PersonReference } from '../../core/page-actions';

/** Where the composed message goes: a chat, or a person without a chat yet. */
export type ComposerTarget =
  | { readonly chatId: string; readonly person?: undefined }
  | { readonly chatId?: undefined; readonly person: PersonReference };

export interface VoiceNote {
  file: File;
  /** Seconds. */
  duration: number;
  waveform: number[];
}

export interface Caret {
  readonly start: number;
  readonly end: number;
}

export interface UnsentVoiceNote {
  readonly id: string;
  readonly note: VoiceNote;
  /** Why it waits for the user. Null while it is being sent. */
  readonly error: string | null;
}

export interface ComposerState {
  readonly text: string;
  readonly contentFormat: ContentFormat;
  readonly mentions: readonly Mention[];
  readonly dismissedPreviewUrls: readonly string[];
  /** The field takes the focus: the text comes from a composer that had it, or the user has chosen to reply. */
  readonly focusAt: Caret | null;
  readonly reply: { readonly messageId: string; readonly quote: ReplyQuote } | null;
  /** The message being edited; afterwards the previous text returns. */
  readonly editingMessageId: string | null;
  readonly composerError: string | null;
  /** An edit or a send with files is under way. */
  readonly sending: boolean;
  readonly sendFailure: string | null;

  /** Files chosen for the attachment dialog, which is open while there are any. */
  readonly composerFiles: readonly File[];
  readonly attachmentCaption: string;
  readonly attachmentDismissedUrls: readonly string[];
  readonly attachmentError: string | null;
  /** The error is about sending them, not about choosing them. */
  readonly attachmentsUnsent: boolean;

  /** In the order of recording. */
  readonly voiceNotes: readonly UnsentVoiceNote[];

  /** The first message to a person has created this chat: the screen opens it. */
  readonly openedChatId: string | null;

  /** Another device wrote another draft; the user chooses. */
  readonly draftConflict: DraftServerState | null;
  readonly draftError: string | null;
  /** The text is stored on the device. */
  readonly draftDurable: boolean;
}

export const emptyComposer: ComposerState = {
  text: '',
  contentFormat: 'markdown',
  mentions: [],
  dismissedPreviewUrls: [],
  focusAt: null,
  reply: null,
  editingMessageId: null,
  composerError: null,
  sending: false,
  sendFailure: null,
  composerFiles: [],
  attachmentCaption: '',
  attachmentDismissedUrls: [],
  attachmentError: null,
  attachmentsUnsent: false,
  voiceNotes: [],
  openedChatId: null,
  draftConflict: null,
  draftError: null,
  draftDurable: true,
};

/**
 * What the user is writing to one chat or person. It exists as long as the account is signed in, also while another
 * chat is open. `change` also saves the draft.
 */
export interface Composer {
  readonly target: ComposerTarget;
  readonly state: StoreApi<ComposerState>;
  /** Its text field is on the screen. */
  readonly isShown: boolean;

  /**
   * Called by the screen that shows it: until the returned function is called, the draft follows other devices.
   * `caretOf` is called at the end and returns null for a field without the focus.
   */
  show(caretOf?: () => Caret | null): () => void;
  /** Without `mentions`, those in the text move along with it. */
  change(
    value: Partial<Pick<DraftValue, 'text' | 'contentFormat' | 'mentions' | 'dismissedPreviewUrls'>>,
  ): void;
  /** Called when the text field loses the focus: others no longer see the user typing. */
  stopTyping(): void;
  startReply(messageId: string, quote: ReplyQuote): void;
  cancelReply(): void;
  startEdit(message: Message): void;
  cancelEdit(): void;
  /** Sends what is written, or saves the edit. */
  submit(): Promise<void>;
  /** Of `composerError` and `sendFailure`. */
  clearErrors(): void;

  /** Returns whether any file was taken: none are during an edit, or for a person without a chat. `attachmentError` says why. */
  addFiles(files: readonly File[]): boolean;
  /** Reorders or removes files; removing the last one closes the dialog. */
  changeFiles(files: readonly File[]): void;
  changeCaption(text: string, dismissedPreviewUrls: readonly string[]): void;
  /** Closes the dialog and moves its caption into the text. Does nothing while sending. */
  closeAttachments(): void;
  clearAttachmentError(): void;
  sendAttachments(sendAsFile: boolean): Promise<void>;
  /** Cancels the unsent files and texts of a protected chat. */
  cancelPendingSend(): Promise<void>;

  /** Returns at once; `voiceNotes` shows the progress. */
  sendVoiceNote(note: VoiceNote): void;
  retryVoiceNote(id: string): void;
  discardVoiceNote(id: string): void;
  resolveDraftConflict(keepLocal: boolean): void;
}

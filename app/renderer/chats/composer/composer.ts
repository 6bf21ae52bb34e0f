import type { ContentFormat, Mention, ReplyQuote } from '@nadri/api-client';
import type { StoreApi } from 'zustand/vanilla';
import type { DraftServerState, DraftValue } from '../../content/draft-value';
import type { Message } from '../../content/message';
import type { PersonReference } from '../../core/page-actions';

/** Where the composed message goes: a chat, or a person there is no chat with yet. */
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

/** A voice note that has not gone out yet: it is being sent, or it failed and waits for the user. */
export interface UnsentVoiceNote {
  readonly id: string;
  readonly note: VoiceNote;
  readonly sending: boolean;
  readonly error: string | null;
}

export interface ComposerState {
  readonly text: string;
  readonly contentFormat: ContentFormat;
  readonly mentions: readonly Mention[];
  readonly dismissedPreviewUrls: readonly string[];
  /** The text comes from a composer that had the focus: the field takes it over. */
  readonly focusAt: Caret | null;
  readonly reply: { readonly messageId: string; readonly quote: ReplyQuote } | null;
  /** The message being edited; the text before the edit comes back afterwards. */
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

  /** The first message to a person has made this chat, where unsent text has gone too: the screen opens it. */
  readonly openedChatId: string | null;

  /** Another device wrote another draft; the user chooses. */
  readonly draftConflict: DraftServerState | null;
  readonly draftError: string | null;
  /** What stands here would survive a restart. */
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
 * What the user is writing to one chat or person: it keeps its target across every wait, and outlives the screen. Each
 * change of the text goes through `change`, which also saves the draft.
 */
export interface Composer {
  readonly target: ComposerTarget;
  readonly state: StoreApi<ComposerState>;

  /**
   * A screen shows it: meanwhile its draft follows other devices. Returns a function for when it is left; that calls
   * `caretOf`, which returns null for a field without the focus.
   */
  show(caretOf?: () => Caret | null): () => void;
  /** Without `mentions`, those in the text move along with it. */
  change(
    value: Partial<Pick<DraftValue, 'text' | 'contentFormat' | 'mentions' | 'dismissedPreviewUrls'>>,
  ): void;
  /** The text field is left: the others no longer see the user typing. */
  stopTyping(): void;
  startReply(messageId: string, quote: ReplyQuote): void;
  cancelReply(): void;
  startEdit(message: Message): void;
  cancelEdit(): void;
  /** Sends what is written, or saves the edit. */
  submit(): Promise<void>;

  /** None are taken during an edit, or for a person without a chat. Refused files are told in `attachmentError`; returns whether any was taken. */
  addFiles(files: readonly File[]): boolean;
  /** In another order, or fewer; without the last one the dialog closes. */
  changeFiles(files: readonly File[]): void;
  changeCaption(text: string, dismissedPreviewUrls: readonly string[]): void;
  /** Closes the dialog; its caption goes back into the text. What is being sent keeps it open. */
  closeAttachments(): void;
  clearAttachmentError(): void;
  sendAttachments(sendAsFile: boolean): Promise<void>;
  /** Takes back what is unsent in a protected chat, be it files or a text. */
  cancelPendingSend(): Promise<void>;

  /** Returns at once; what becomes of it is told in `voiceNotes`, also after the screen was left. */
  sendVoiceNote(note: VoiceNote): void;
  retryVoiceNote(id: string): void;
  discardVoiceNote(id: string): void;
  resolveDraftConflict(keepLocal: boolean): void;
}

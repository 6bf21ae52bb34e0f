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

export interface ComposerState {
  readonly text: string;
  readonly contentFormat: ContentFormat;
  readonly mentions: readonly Mention[];
  readonly dismissedPreviewUrls: readonly string[];
  readonly reply: { readonly messageId: string; readonly quote: ReplyQuote } | null;
  /** The message being edited; the text before the edit comes back afterwards. */
  readonly editingMessageId: string | null;
  readonly composerError: string | null;
  /** An edit or a send with files is under way. */
  readonly sending: boolean;
  readonly sendFailure: string | null;

  /** Files chosen for the attachment dialog, which is open while there are any and `attachmentDialogOpen` holds. */
  readonly composerFiles: readonly File[];
  readonly attachmentDialogOpen: boolean;
  readonly attachmentCaption: string;
  readonly attachmentError: string | null;

  /** A voice note whose sending has not settled, or failed. */
  readonly voiceNote: {
    readonly note: VoiceNote;
    readonly sending: boolean;
    readonly error: string | null;
  } | null;

  /** Another device wrote another draft; the user chooses. */
  readonly draftConflict: DraftServerState | null;
  readonly draftError: string | null;
  /** What stands here would survive a restart. */
  readonly draftDurable: boolean;
}

/**
 * What the user is writing to one chat or person: it keeps its target across every wait, and outlives the screen. Each
 * change of the text goes through `change`, which also saves the draft.
 */
export interface Composer {
  readonly target: ComposerTarget;
  readonly state: StoreApi<ComposerState>;

  change(
    value: Partial<Pick<DraftValue, 'text' | 'contentFormat' | 'mentions' | 'dismissedPreviewUrls'>>,
  ): void;
  startReply(messageId: string, quote: ReplyQuote): void;
  cancelReply(): void;
  startEdit(message: Message): void;
  cancelEdit(): void;
  /** Sends what is written, or saves the edit. */
  submit(): Promise<void>;

  /** Refused files are told in `attachmentError`; returns whether any was taken. */
  addFiles(files: readonly File[]): boolean;
  removeFile(index: number): void;
  changeCaption(text: string, dismissedPreviewUrls: readonly string[]): void;
  /** Closes the dialog; its caption goes back into the text. */
  closeAttachments(): void;
  sendAttachments(sendAsFile: boolean): Promise<void>;

  sendVoiceNote(note: VoiceNote): Promise<void>;
  discardVoiceNote(): void;
  resolveDraftConflict(keepLocal: boolean): void;
}

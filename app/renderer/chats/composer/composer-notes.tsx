/*
 * Shows what the user should know before sending: what the chat waits for, failures, a draft
 * conflict, and the edit, reply or link at hand. It keeps almost no state of its own, but reads
 * the composer's store, the conversation's store and the list of unconfirmed sendings, and its
 * buttons call the composer. One part also acts by itself: when the message being replied to is
 * deleted, the reply is cancelled.
 */
import type { ChatParticipant } from '@nadri/api-client';
import {
  enrollmentParticipantWaiting,
  isKeyWaitingText,
  newCodeWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { KeyRound, Pencil, X } from 'lucide-react';
import { type ReactNode, useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import type { VoiceNoteRecorder } from '../../audio/recording/voice-note-recorder';
import { useSignedIn } from '../../core/account-context';
import { MessageLinkPreview } from '../../messages/link-preview/message-link-preview';
import { ReplyQuoteCard } from '../../messages/row/reply-quote-card';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import { useChats } from '../chats';
import type { ConversationState } from '../conversation/conversation';
import { AttachmentError } from './attachments/attachment-error';
import type { Composer } from './composer';
import styles from './composer-area.module.css';
import { useComposerLinkPreview } from './composer-link-preview';
import { VoiceFailure } from './voice-recorder';

interface ComposerNotesProps {
  composer: Composer;
  recorder: VoiceNoteRecorder;
  isPlain: boolean;
  /** Of a group or channel. */
  participants: readonly ChatParticipant[] | undefined;
  partnerName: string | null;
}

/** Errors and notes above the text field. Takes no room without any. */
export function ComposerNotes({
  composer,
  recorder,
  isPlain,
  participants,
  partnerName,
}: ComposerNotesProps) {
  const { state, target } = composer;
  // One selector for each value, so that typing doesn't render all the notes again; they follow
  // only the values they show.
  const sendFailure = useStore(state, (current) => current.sendFailure);
  const sending = useStore(state, (current) => current.sending);
  const isEditing = useStore(state, (current) => current.editingMessageId !== null);
  const hasFiles = useStore(state, (current) => current.composerFiles.length > 0);
  const hasConflict = useStore(state, (current) => current.draftConflict !== null);
  // Shown only if the draft isn't stored on the device and there is text to lose. After a failed
  // sending, the stored draft is what allows the note to say that the text is kept.
  const draftError = useStore(state, (current) => current.draftError);
  const isDurable = useStore(state, (current) => current.draftDurable);
  // Selected as a boolean, so it changes only when the text becomes empty or stops being so.
  const isEmpty = useStore(state, (current) => current.text === '');
  return (
    <div className={styles.notes}>
      {target.chatId && <ChatNotes chatId={target.chatId} composer={composer} participants={participants} />}
      {!hasFiles && <AttachmentError composer={composer} />}
      <VoiceFailure composer={composer} recorder={recorder} />
      {sendFailure && (
        <Notice tone="error" title="Сообщение не отправлено" onClose={() => composer.clearErrors()}>
          {sendFailure} {isDurable && 'Текст сохранён на устройстве. '}
          <Button look="link" busy={sending} onClick={() => void composer.submit()}>
            Повторить отправку
          </Button>
        </Notice>
      )}
      {draftError && !isDurable && !isEmpty && <Notice title={draftError} />}
      {isEditing && (
        <Strip
          icon={<Pencil size={18} />}
          closeLabel="Отменить редактирование"
          onClose={() => composer.cancelEdit()}
        >
          <b>Редактирование сообщения</b>
          <small>Enter — сохранить, Esc — отменить</small>
        </Strip>
      )}
      {hasConflict && (
        <Notice title="Черновик изменён в другом клиенте.">
          Ваш текст сохранён на этом устройстве.{' '}
          <Button look="link" onClick={() => composer.resolveDraftConflict(true)}>
            Сохранить мой текст
          </Button>
          {' · '}
          <Button look="link" onClick={() => composer.resolveDraftConflict(false)}>
            Взять другую версию
          </Button>
        </Notice>
      )}
      <Reply composer={composer} partnerName={partnerName} />
      <LinkCard composer={composer} isPlain={isPlain} />
    </div>
  );
}

interface StripProps {
  icon?: ReactNode;
  /**
   * The button shows just a cross, so this is its only name for screen readers.
   */
  closeLabel: string;
  onClose: () => void;
  children: ReactNode;
}

function Strip({ icon, closeLabel, onClose, children }: StripProps) {
  return (
    <div className={styles.strip}>
      {icon}
      <div className={styles.grow}>{children}</div>
      <Button look="icon" small aria-label={closeLabel} onClick={onClose}>
        <X aria-hidden="true" />
      </Button>
    </div>
  );
}

/** What the chat, or a message in it, waits for. It goes on by itself after that. */
const waitingTextOf = ({ cryptoMode, messagesError, messages }: ConversationState) => {
  // An error of loading messages counts only while the chat is still getting its keys.
  const ofChat = cryptoMode === 'e2ee_enrolling' ? messagesError : null;
  // The chat's own text comes first, then those of the messages in their order. Other errors are
  // passed over, and without a match the result is undefined, so no note appears.
  return [ofChat, ...messages.map(({ outbox }) => outbox?.error)].find(isKeyWaitingText);
};

const MOST_NAMES = 3;

/** One of them is enough. */
function waitedForText(participants: readonly ChatParticipant[], ownUserId: string): string {
  // The user's own entry is left out, as the wait is for someone else. With five others, three are
  // named and " и ещё 2" follows; with exactly three, nothing is added.
  const others = participants.filter(({ userId }) => userId !== ownUserId);
  // An empty string adds nothing to the sentence before it, where the list of names would be
  // blank.
  if (others.length === 0) return '';
  const names = others.slice(0, MOST_NAMES).map(({ displayName }) => displayName);
  const rest = others.length > MOST_NAMES ? ` и ещё ${others.length - MOST_NAMES}` : '';
  return ` Ждём, пока кто-нибудь откроет Nadri: ${names.join(', ')}${rest}.`;
}

interface ChatNotesProps extends Pick<ComposerNotesProps, 'composer' | 'participants'> {
  chatId: string;
}

function ChatNotes({ chatId, composer, participants }: ChatNotesProps) {
  const { conversation } = useChats();
  const { user } = useSignedIn();
  // Looked up again only for another chat, not at each render.
  const { state } = useMemo(() => conversation(chatId), [conversation, chatId]);
  const waitingText = useStore(state, waitingTextOf);
  const canCancel = useStore(state, ({ pendingSendActive }) => pendingSendActive);
  // Its text must not go out again with the reply. The service reports deletions in plain chats only.
  const replyId = useStore(composer.state, ({ reply }) => reply?.messageId);
  // Without a reply the id is undefined and matches no message. The result is a boolean, so new
  // messages alone don't render these notes again.
  const isReplyGone = useStore(state, ({ messages }) =>
    messages.some(({ id, isDeleted }) => isDeleted && id === replyId),
  );
  // Done in an effect because it changes the composer's store, which must not happen during
  // rendering.
  useEffect(() => {
    if (isReplyGone) composer.cancelReply();
  }, [isReplyGone, composer]);
  return (
    <>
      {waitingText && (
        <p role="status" className={`${styles.strip} ${styles.waiting}`}>
          <KeyRound size={18} aria-hidden="true" />
          <span>
            {waitingText === newCodeWaiting
              ? `${waitingText} После этого сообщение отправится автоматически.`
              : 'Можно написать сейчас. Сообщение отправится автоматически, когда появится ключ участника.'}
            {waitingText === enrollmentParticipantWaiting &&
              participants &&
              waitedForText(participants, user.id)}
          </span>
        </p>
      )}
      {canCancel && <FilesGoingOut chatId={chatId} />}
      {canCancel && (
        <Button small onClick={() => void composer.cancelPendingSend()}>
          Отменить незавершённую отправку
        </Button>
      )}
    </>
  );
}

/** Those of a page that has ended, which no dialog shows any more. */
function FilesGoingOut({ chatId }: { chatId: string }) {
  // The whole list is selected and filtered afterwards: a filter inside the selector would return
  // a new array each time, which the store hook would take for a change.
  const records = useStore(useChats().unconfirmed.state, (state) => state.records);
  // Records of other chats, or in another state than "left", are not listed. One record can hold
  // several names, so they are flattened into a single line.
  const left = records.filter((one) => one.chatId === chatId && one.state === 'left');
  if (left.length === 0) return null;
  return (
    <p role="status" className={styles.strip}>
      Ещё отправляется: {left.flatMap(({ names }) => names).join(', ')}
    </p>
  );
}

function Reply({ composer, partnerName }: Pick<ComposerNotesProps, 'composer' | 'partnerName'>) {
  const reply = useStore(composer.state, (state) => state.reply);
  const { user } = useSignedIn();
  if (!reply) return null;
  // The user's own messages take the name from the account. For anyone else it is the partner's
  // name, which may be null; the card then gets no fallback name.
  const name = reply.quote.senderId === user.id ? user.displayName : partnerName;
  return (
    <Strip closeLabel="Отменить ответ" onClose={() => composer.cancelReply()}>
      <ReplyQuoteCard quote={reply.quote} fallbackName={name ?? undefined} />
    </Strip>
  );
}

function LinkCard({ composer, isPlain }: Pick<ComposerNotesProps, 'composer' | 'isPlain'>) {
  const text = useStore(composer.state, (state) => state.text);
  const contentFormat = useStore(composer.state, (state) => state.contentFormat);
  // Kept by address, not as one switch: a dismissed link stays dismissed while the rest of the
  // text changes, and a different first link gets its card.
  const dismissed = useStore(composer.state, (state) => state.dismissedPreviewUrls);
  const preview = useComposerLinkPreview(text, contentFormat);
  // Covers both a pause that hasn't passed yet and a text without a link. The card gets the text
  // after code recognition, not the typed one, so it matches what is sent.
  if (!preview?.url) return null;
  return (
    <MessageLinkPreview
      text={preview.text}
      contentFormat={contentFormat}
      protectedContent={!isPlain}
      disabled={dismissed.includes(preview.url)}
      onDismiss={(url) => composer.change({ dismissedPreviewUrls: [...dismissed, url] })}
    />
  );
}

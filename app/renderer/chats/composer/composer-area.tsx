import type { ChatParticipant } from '@nadri/api-client';
import { type ComponentProps, useEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import type { MentionContext } from '../../content/mention-typing';
import { usePageActions } from '../../core/page-actions';
import { Notice } from '../../ui/notice';
import { useChats } from '../chats';
import { MixedAttachmentDialog } from './attachments/mixed-attachment-dialog';
import type { Composer, ComposerTarget } from './composer';
import styles from './composer-area.module.css';
import { ComposerInput } from './composer-input';
import { ComposerNotes } from './composer-notes';
import { useVoiceNoteRecorder } from './voice-recorder';

export interface ComposerAreaProps {
  target: ComposerTarget;
  /** Of a group or channel: who can be mentioned. */
  participants?: readonly ChatParticipant[];
  /** Of a community's channel. */
  community?: MentionContext | undefined;
  /** The other person's name in a direct chat, shown in replies. */
  partnerName?: string | null;
  canRecordVoice?: boolean;
  /** Called with whether there is a recording that is neither sent nor discarded. It goes with the composer. */
  onRecording?: (isRecording: boolean) => void;
}

/** The text field below the messages, with its notes and dialogs. Each chat has its own. */
export function ComposerArea({
  target,
  participants,
  community,
  partnerName = null,
  canRecordVoice = true,
  onRecording,
}: ComposerAreaProps) {
  const { composer: composerOf, list } = useChats();
  const { openChat } = usePageActions();
  const { chatId, person } = target;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same chat or person has the same composer
  const composer = useMemo(() => composerOf(target), [composerOf, chatId, person?.userId]);
  const recorder = useVoiceNoteRecorder(composer, onRecording);
  const area = useRef<HTMLDivElement>(null);

  const openedChatId = useStore(composer.state, (state) => state.openedChatId);
  useEffect(() => {
    if (openedChatId) openChat(openedChatId);
  }, [openedChatId, openChat]);

  const mode = useStore(list.state, ({ chatCryptoModes }) => (chatId ? chatCryptoModes[chatId] : undefined));
  const isPlain = mode === 'legacy_plain';
  // In protected chats mentions can't be sent.
  const mentionContext = isPlain ? community : undefined;
  return (
    <div ref={area} className={styles.area}>
      <ComposerNotes
        composer={composer}
        recorder={recorder}
        isPlain={isPlain}
        participants={participants}
        partnerName={partnerName}
      />
      <ComposerInput
        composer={composer}
        recorder={canRecordVoice ? recorder : null}
        isReady={mode !== 'e2ee_enrolling'}
        mentionable={isPlain ? participants : undefined}
        community={mentionContext}
      />
      <AttachmentDialog
        composer={composer}
        isPlain={isPlain}
        community={mentionContext}
        textField={() => area.current?.querySelector('textarea')}
      />
    </div>
  );
}

interface AttachmentDialogProps
  extends Pick<ComponentProps<typeof MixedAttachmentDialog>, 'community' | 'textField'> {
  composer: Composer;
  isPlain: boolean;
}

function AttachmentDialog({ composer, isPlain, ...props }: AttachmentDialogProps) {
  const sending = useStore(composer.state, (state) => state.sending);
  return (
    <MixedAttachmentDialog
      composer={composer}
      protectedContent={!isPlain}
      {...props}
      onCancelPending={!isPlain && sending ? () => void composer.cancelPendingSend() : undefined}
    />
  );
}

/** In place of the composer, in a channel that the user may only read. */
export function ReadOnlyNotice() {
  return (
    <div className={styles.area}>
      <Notice title="Отправка сообщений недоступна">
        Вы можете читать этот канал, но у вашей роли нет разрешения SEND_MESSAGES.
      </Notice>
    </div>
  );
}

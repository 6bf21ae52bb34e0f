import type { ChatParticipant } from '@nadri/api-client';
import { type ReactNode, useState } from 'react';
import type { MentionContext } from '../../content/mention-typing';
import { ComposerArea, ReadOnlyNotice } from '../composer/composer-area';
import { FileDropArea } from '../composer/file-drop-area';
import { ChatHeader, RefreshNotice, SearchToggle } from './chat-pane';
import styles from './chat-pane.module.css';
import { ConversationView } from './conversation-view';

interface ChannelPaneProps {
  chatId: string;
  name: string;
  icon: ReactNode;
  participants: readonly ChatParticipant[];
  mentions: MentionContext;
  canSend: boolean;
  canManage: boolean;
  canRecordVoice: boolean;
  onBack?: (() => void) | undefined;
  /** Buttons of the header. */
  children?: ReactNode;
}

/** The messages of a community's channel. Mounted separately for each one. */
export function ChannelPane({
  chatId,
  name,
  icon,
  participants,
  mentions,
  canSend,
  canManage,
  canRecordVoice,
  onBack,
  children,
}: ChannelPaneProps) {
  const [isSearchOpen, setSearchOpen] = useState(false);
  const content = (
    <>
      <ChatHeader title={name} avatar={icon} onBack={onBack} backLabel="Вернуться к списку каналов">
        {children}
        <SearchToggle isOpen={isSearchOpen} onToggle={() => setSearchOpen((open) => !open)} />
      </ChatHeader>
      <RefreshNotice chatId={chatId} />
      <ConversationView
        chatId={chatId}
        partnerName={null}
        participants={participants}
        canSend={canSend}
        canPin={canManage}
        canModerate={canManage}
        isSearchOpen={isSearchOpen}
        onCloseSearch={() => setSearchOpen(false)}
        composer={
          canSend ? (
            <ComposerArea
              target={{ chatId }}
              participants={participants}
              community={mentions}
              canRecordVoice={canRecordVoice}
            />
          ) : (
            <ReadOnlyNotice />
          )
        }
      />
    </>
  );
  if (!canSend) return <div className={styles.pane}>{content}</div>;
  return (
    <FileDropArea chatId={chatId} className={styles.pane}>
      {content}
    </FileDropArea>
  );
}

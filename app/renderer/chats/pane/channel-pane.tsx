/*
 * Lays out a community channel: a header above either the messages with their composer or a stage
 * that covers them. The parent supplies the rights, the participants and the stage; the one state
 * kept here is whether the search is open. Header and conversation share that state, and using the
 * search while a stage is shown asks the parent to bring the messages back.
 */
import type { ChatParticipant } from '@nadri/api-client';
import { type ReactNode, useState } from 'react';
import type { MentionContext } from '../../content/mention-typing';
import { ComposerArea, ReadOnlyNotice } from '../composer/composer-area';
import { FileDropArea } from '../composer/file-drop-area';
import { MaterialsButton } from '../materials/materials-button';
import { ChatHeader, RefreshNotice, SearchToggle } from './chat-pane';
import styles from './chat-pane.module.css';
import { ConversationView } from './conversation-view';

interface ChannelPaneProps {
  chatId: string;
  name: string;
  /** The category of a channel whose name isn't enough. */
  category?: string | null;
  icon: ReactNode;
  participants: readonly ChatParticipant[];
  mentions: MentionContext;
  /**
   * Decides three things together: the composer or a read-only notice, whether files can be
   * dropped, and what the conversation view allows.
   */
  canSend: boolean;
  canManage: boolean;
  canRecordVoice: boolean;
  onBack?: (() => void) | undefined;
  /** Beside the name. */
  tabs?: ReactNode;
  /** Takes the place of the messages. */
  stage?: ReactNode;
  /** Puts the messages back, since somebody looks for one of them. */
  onLeaveStage?: () => void;
  /** Buttons of the header. */
  children?: ReactNode;
}

/** The messages of a community's channel. Mounted separately for each one. */
export function ChannelPane({
  chatId,
  name,
  category,
  icon,
  participants,
  mentions,
  canSend,
  canManage,
  canRecordVoice,
  onBack,
  tabs,
  stage,
  onLeaveStage,
  children,
}: ChannelPaneProps) {
  // Kept above the conversation, so it survives while a stage has replaced the messages.
  const [isSearchOpen, setSearchOpen] = useState(false);
  // The search counts as closed under a stage, whatever the state says. The materials get a jump
  // handler only while a stage covers the messages.
  const header = (
    <ChatHeader
      title={name}
      avatar={icon}
      status={category}
      tabs={tabs}
      onBack={onBack}
      backLabel="Вернуться к списку каналов"
    >
      {children}
      <SearchToggle
        isOpen={isSearchOpen && !stage}
        onToggle={() => {
          // Under a stage a click opens the search even if the state was already true, since the
          // user saw it as closed. Without one it simply toggles.
          setSearchOpen((open) => !open || !!stage);
          if (stage) onLeaveStage?.();
        }}
      />
      <MaterialsButton
        chatId={chatId}
        title={name}
        participants={participants}
        onJump={stage ? onLeaveStage : undefined}
      />
    </ChatHeader>
  );
  // Only an element so far: while a stage takes its place below, none of this is mounted.
  const messages = (
    <>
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
  return (
    <div className={styles.pane}>
      {header}
      {stage ||
        (canSend ? (
          <FileDropArea chatId={chatId} className={styles.pane}>
            {messages}
          </FileDropArea>
        ) : (
          messages
        ))}
    </div>
  );
}

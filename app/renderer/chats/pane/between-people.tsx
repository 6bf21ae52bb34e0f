import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { ContactPrompt } from '../../people/contact-prompt';
import { ConversationRequestCard } from '../../people/conversation-request-card';
import { ConversationRequestGate } from '../../people/conversation-request-gate';
import {
  isConversationBlocked,
  isOutgoingRequestRejected,
  latestConversationRequest,
} from '../../people/conversation-requests';
import { useRelationship, useRelationships } from '../../people/relationships-context';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import { useChats } from '../chats';
import type { ComposerTarget } from '../composer/composer';
import { AfterMessagesContext } from './after-messages-context';
import styles from './conversation-view.module.css';

/** With whom a direct conversation is; nothing in a group. */
function usePartnerId({ chatId, person }: ComposerTarget): string | undefined {
  const partnerId = useStore(useChats().list.state, ({ chats }) => {
    const chat = chats.find(({ id }) => id === chatId);
    return chat?.type === 'direct' ? chat.directUserId : undefined;
  });
  return person?.userId ?? partnerId;
}

interface ForTarget {
  target: ComposerTarget;
}

/** Offers to add the other person of a chat to the contacts. */
export function PartnerNotice({ target }: ForTarget) {
  const partnerId = usePartnerId(target);
  return target.chatId && partnerId ? <ContactPrompt key={partnerId} userId={partnerId} /> : null;
}

/** Lets messages and composer through unless the two may not write to each other. */
export function PartnerGate({ target, children }: ForTarget & { children: ReactNode }) {
  const partnerId = usePartnerId(target);
  if (!partnerId) return children;
  return (
    <Gate key={partnerId} partnerId={partnerId}>
      {children}
    </Gate>
  );
}

function Gate({ partnerId, children }: { partnerId: string; children: ReactNode }) {
  const relationships = useRelationships();
  const { relationship, error } = useRelationship(partnerId);
  if (relationship && isConversationBlocked(relationship)) {
    return <ConversationRequestGate relationship={relationship} />;
  }
  const latest = latestConversationRequest(relationship);
  const refused = latest && isOutgoingRequestRejected(relationship) && (
    <div className={styles.request}>
      <ConversationRequestCard request={latest} />
    </div>
  );
  return (
    <>
      {/* What is on this device can be read without the service, which refuses a message if it has to. */}
      {error && !relationship && (
        <div className={styles.notice}>
          <Notice tone="error" title="Не удалось проверить доступ к переписке">
            {error}{' '}
            <Button look="link" onClick={() => relationships.refresh(partnerId)}>
              Повторить
            </Button>
          </Notice>
        </div>
      )}
      <AfterMessagesContext value={refused}>{children}</AfterMessagesContext>
    </>
  );
}

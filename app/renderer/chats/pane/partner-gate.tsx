import { type ReactNode, useEffect, useRef } from 'react';
import { useOfflineMode } from '../../core/offline-context';
import { usePageActions } from '../../core/page-actions';
import { ConversationRequestCard } from '../../people/conversation-request-card';
import { ConversationRequestGate } from '../../people/conversation-request-gate';
import {
  isConversationBlocked,
  isOutgoingRequestRejected,
  latestConversationRequest,
} from '../../people/conversation-requests';
import { useRelationship, useRelationships } from '../../people/relationships-context';
import { Notice } from '../../ui/notice';
import { AfterMessagesContext } from './after-messages-context';
import styles from './conversation-view.module.css';

interface PartnerGateProps {
  /** The other person of a direct conversation. There is none in a group, and a new chat's is known a moment later. */
  partnerId: string | undefined;
  /** A voice note, which would be lost with the composer. */
  isRecording?: boolean;
  children: ReactNode;
}

/** Shows the messages and the composer unless the two may not write to each other. */
export function PartnerGate({ partnerId, isRecording = false, children }: PartnerGateProps) {
  const relationships = useRelationships();
  const offline = useOfflineMode();
  const { relationship, error } = useRelationship(partnerId);
  const isBlocked = !isRecording && !!relationship && isConversationBlocked(relationship);
  const { focusTextField } = usePageActions();
  const gate = useRef<HTMLDivElement>(null);
  const wasBlocked = useRef(isBlocked);
  useEffect(() => {
    // What had the focus has made way for the other.
    const isFocusLost = wasBlocked.current !== isBlocked && document.activeElement === document.body;
    wasBlocked.current = isBlocked;
    if (!isFocusLost) return;
    if (isBlocked) gate.current?.focus();
    else focusTextField();
  }, [isBlocked, focusTextField]);
  if (isBlocked && !offline) {
    return <ConversationRequestGate ref={gate} relationship={relationship} />;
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
      {partnerId && error && !relationship && !offline && (
        <div className={styles.notice}>
          <Notice
            tone="error"
            title="Не удалось проверить доступ к переписке"
            onRetry={() => relationships.refresh(partnerId)}
          >
            {error}
          </Notice>
        </div>
      )}
      <AfterMessagesContext value={refused}>{children}</AfterMessagesContext>
    </>
  );
}

/*
 * Shows the latest request between two users as a card and, unless that one is pending, an
 * explanation with a button that opens a dialog for a new request. The reason typed there is kept
 * in the relationships cache by user, so it outlives the dialog. Once a request is sent, the
 * dialog closes and the chat from the answer opens; if sending fails, the dialog stays open with
 * the error and the text.
 */
import { MessageSquareLock } from 'lucide-react';
import { type Ref, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useAction } from '../core/forms/use-action';
import { useIsLeft } from '../core/forms/use-is-left';
import { usePageActions } from '../core/page-actions';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { Notice } from '../ui/notice';
import styles from './conversation-request.module.css';
import { ConversationRequestCard } from './conversation-request-card';
import { latestConversationRequest } from './conversation-requests';
import type { Relationship } from './relationship-cache';
import { useRelationships } from './relationships-context';

interface ConversationRequestGateProps {
  ref?: Ref<HTMLDivElement>;
  relationship: Relationship;
}

/** In place of messages and composer while the two may not write to each other. */
export function ConversationRequestGate({ ref, relationship }: ConversationRequestGateProps) {
  const latest = latestConversationRequest(relationship);
  // Gives "no request yet" a value of its own, apart from the null of a closed dialog. Opened with
  // no request, the dialog remembers 'none'; when a request with the id "r" arrives, the two no
  // longer match and it closes by itself.
  const latestId = latest?.id ?? 'none';
  /** The request after which the dialog was opened: a newer one closes it. */
  const [askedAfter, setAskedAfter] = useState<string | null>(null);
  return (
    <div ref={ref} className={styles.gate} tabIndex={-1}>
      {latest && <ConversationRequestCard key={latest.id} request={latest} />}
      {latest?.status !== 'pending' && (
        <div className={styles.closed}>
          {!latest && <MessageSquareLock size={32} strokeWidth={1.6} aria-hidden="true" />}
          <p>Пользователь запретил писать тем, кто не находится в списке его контактов</p>
          {relationship.canSendRequest && (
            <Button look="primary" onClick={() => setAskedAfter(latestId)}>
              Отправить запрос
            </Button>
          )}
        </div>
      )}
      <RequestDialog
        userId={relationship.counterpartUserId}
        open={askedAfter === latestId}
        onClose={() => setAskedAfter(null)}
      />
    </div>
  );
}

interface RequestDialogProps {
  userId: string;
  open: boolean;
  onClose: () => void;
}

/**
 * Applies to the text as typed; the spaces around it are trimmed only on sending.
 */
const MAX_REASON_LENGTH = 2000;

function RequestDialog({ userId, open, onClose }: RequestDialogProps) {
  const relationships = useRelationships();
  const { openChat } = usePageActions();
  // Drafts are stored by user, so what was typed for one person doesn't appear in the dialog for
  // another.
  const reason = useStore(relationships.cache.state, ({ reasons }) => reasons[userId] ?? '');
  const { busy: isSending, error, run, clearError } = useAction();
  const field = useRef<HTMLTextAreaElement>(null);
  const isLeft = useIsLeft();

  // Does nothing while a request is being sent, so the dialog stays until the outcome is known;
  // the close button is hidden for that time, too. Clearing the error keeps it from showing when
  // the dialog is opened again.
  const close = () => {
    if (isSending) return;
    clearError();
    onClose();
  };
  // A reason of spaces only is trimmed to an empty string and sent as undefined. If sendRequest
  // throws, the steps after it are skipped, which leaves the dialog open for another try.
  const send = () =>
    run(async () => {
      const { chatId } = await relationships.sendRequest(userId, reason.trim() || undefined);
      // A user who went elsewhere meanwhile stays there.
      if (isLeft()) return;
      // Resets askedAfter even if the new request has already closed the dialog by changing
      // latestId.
      onClose();
      openChat(chatId);
    });
  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent initialFocus={field} mobilePresentation="form" showCloseButton={!isSending}>
        <DialogHeader title="Запрос на переписку">
          Коротко объясните, почему хотите начать переписку, или отправьте запрос без причины.
        </DialogHeader>
        <textarea
          ref={field}
          className={styles.field}
          aria-label="Причина запроса"
          placeholder="Здесь можно написать причину запроса на переписку (необязательно)"
          maxLength={MAX_REASON_LENGTH}
          rows={5}
          autoComplete="off"
          readOnly={isSending}
          aria-invalid={error ? true : undefined}
          value={reason}
          onChange={({ target }) => relationships.cache.setReason(userId, target.value)}
        />
        {error && (
          <Notice tone="error" title="Не удалось отправить запрос" onClose={clearError}>
            {error}
          </Notice>
        )}
        <DialogFooter>
          <Button look="primary" busy={isSending} onClick={send}>
            Отправить
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

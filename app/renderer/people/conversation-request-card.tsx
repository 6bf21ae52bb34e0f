/*
 * Shows one conversation request. Its direction and status together pick an icon and a title, and
 * a pair that isn't in the table renders nothing. An incoming request also gets an explanation,
 * the reason if there is one, and buttons to accept or reject it, while an outgoing one is only a
 * notice. Both answers share one useAction, whose error appears in the card and can be dismissed.
 */
import type { ConversationRequest } from '@nadri/api-client';
import { Clock, UserRoundPlus, UserRoundX } from 'lucide-react';
import { useState } from 'react';
import { useAction } from '../core/forms/use-action';
import { Button } from '../ui/button';
import { Notice } from '../ui/notice';
import styles from './conversation-request.module.css';
import { useRelationships } from './relationships-context';

/**
 * The keys are the direction and the status joined by a space. There is no "incoming rejected", so
 * a request that the user turned down is no longer shown, while an outgoing one that was rejected
 * still is.
 */
const KINDS = {
  'incoming pending': { Icon: UserRoundPlus, title: 'Пользователь отправил вам запрос на переписку' },
  'outgoing pending': { Icon: Clock, title: 'Запрос на переписку отправлен' },
  'outgoing rejected': { Icon: UserRoundX, title: 'Пользователь отклонил ваш запрос на переписку' },
};

/** One request with what can be done about it; nothing for requests that are settled. */
export function ConversationRequestCard({ request }: { request: ConversationRequest }) {
  // Both functions are called without their object, so they must not rely on "this" being set by
  // the call.
  const { acceptRequest, rejectRequest } = useRelationships();
  const { busy, error, run, clearError } = useAction();
  const [isAccepting, setAccepting] = useState(false);
  // The cast makes TypeScript believe that each lookup succeeds, so the check below may look
  // needless, but it is what drops the other pairs.
  const kind = KINDS[`${request.direction} ${request.status}` as keyof typeof KINDS];
  if (!kind) return null;

  // Keeps the choice, so that the pressed button shows progress while the other one is disabled.
  const decide = (accept: boolean) => {
    setAccepting(accept);
    void run(() => (accept ? acceptRequest : rejectRequest)(request.id));
  };
  // The only incoming pair in the table is the pending one, so at this point "incoming" also means
  // that an answer is awaited.
  const isAsked = request.direction === 'incoming';
  const { Icon, title } = kind;
  return (
    <section className={styles.card} aria-label="Запрос на переписку">
      <span className={styles.icon} aria-hidden="true">
        <Icon size={20} />
      </span>
      <h3>{title}</h3>
      {isAsked && (
        <p>
          Ваши настройки приватности запрещают отправлять вам сообщения от пользователей, не находящихся в
          вашем списке контактов
        </p>
      )}
      {isAsked && request.reason && (
        <figure className={styles.reason}>
          <figcaption>Причина запроса:</figcaption>
          <blockquote>{request.reason}</blockquote>
        </figure>
      )}
      {error && (
        <Notice tone="error" title="Не удалось обработать запрос" onClose={clearError}>
          {error}
        </Notice>
      )}
      {isAsked && (
        <div className={styles.actions}>
          <Button
            look="primary"
            busy={busy && isAccepting}
            disabled={(busy && !isAccepting) || !request.canAccept}
            onClick={() => decide(true)}
          >
            Добавить в контакты и начать чат
          </Button>
          <Button
            busy={busy && !isAccepting}
            disabled={(busy && isAccepting) || !request.canReject}
            onClick={() => decide(false)}
          >
            Отклонить
          </Button>
        </div>
      )}
    </section>
  );
}

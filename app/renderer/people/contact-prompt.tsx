/*
 * Shows a yes-or-no prompt about adding a user to the contacts, or nothing while a request is
 * pending or the contact status doesn't call for it. Both answers go through one useAction, which
 * supplies the busy flag and the error. Nothing here records that an answer was given: the prompt
 * goes away when the relationship changes.
 */
import { UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import { useAction } from '../core/forms/use-action';
import { Button } from '../ui/button';
import styles from './contact-prompt.module.css';
import { latestConversationRequest, needsContactPrompt } from './conversation-requests';
import { useRelationship, useRelationships } from './relationships-context';

/** Asks once whether somebody in a chat is a contact. */
export function ContactPrompt({ userId }: { userId: string }) {
  const relationships = useRelationships();
  const { relationship } = useRelationship(userId);
  const { busy, error, run } = useAction();
  // Tells which answer is under way, since busy alone doesn't: the pressed button shows progress
  // and the other is disabled.
  const [isAdding, setAdding] = useState(false);
  // Accepting or rejecting a request decides it, too.
  const isRequested = latestConversationRequest(relationship)?.status === 'pending';
  // Has to stay below the hooks, because React needs the same hooks in every render.
  if (isRequested || !needsContactPrompt(relationship?.contactStatus)) return null;

  const decide = (add: boolean) => {
    setAdding(add);
    void run(() => (add ? relationships.addContact(userId) : relationships.declineContact(userId)));
  };
  return (
    <section className={styles.prompt} aria-label="Добавить в контакты">
      <UserRoundPlus size={18} aria-hidden="true" />
      <div>
        <b>Добавить в контакты</b>
        {error ? (
          <small role="alert" data-error="">
            {error}
          </small>
        ) : (
          <small>Сохраните пользователя, чтобы быстрее находить этот чат.</small>
        )}
      </div>
      <Button
        look="primary"
        small
        busy={busy && isAdding}
        disabled={busy && !isAdding}
        onClick={() => decide(true)}
      >
        Да
      </Button>
      <Button
        look="quiet"
        small
        busy={busy && !isAdding}
        disabled={busy && isAdding}
        onClick={() => decide(false)}
      >
        Нет
      </Button>
    </section>
  );
}

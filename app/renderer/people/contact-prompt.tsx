import type { ContactStatus } from '@nadri/api-client';
import { UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import { userErrorMessage } from '../core/user-error-message';
import { Button } from '../ui/button';
import styles from './contact-prompt.module.css';
import { latestConversationRequest, needsContactPrompt } from './conversation-requests';
import { useRelationship, useRelationships } from './relationships-context';

/** Asks once whether somebody in a chat is a contact. */
export function ContactPrompt({ userId }: { userId: string }) {
  const relationships = useRelationships();
  const { relationship } = useRelationship(userId);
  const [running, setRunning] = useState<'add' | 'decline' | null>(null);
  const [error, setError] = useState<string | null>(null);
  // The answer to a request decides it, too.
  const isRequested = latestConversationRequest(relationship)?.status === 'pending';
  if (isRequested || !needsContactPrompt(relationship?.contactStatus)) return null;

  const decide = async (action: 'add' | 'decline', change: (userId: string) => Promise<ContactStatus>) => {
    setRunning(action);
    setError(null);
    try {
      await change(userId);
    } catch (failure) {
      setError(userErrorMessage(failure));
    }
    setRunning(null);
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
        busy={running === 'add'}
        disabled={running === 'decline'}
        onClick={() => decide('add', (id) => relationships.addContact(id))}
      >
        Да
      </Button>
      <Button
        look="quiet"
        small
        busy={running === 'decline'}
        disabled={running === 'add'}
        onClick={() => decide('decline', (id) => relationships.declineContact(id))}
      >
        Нет
      </Button>
    </section>
  );
}

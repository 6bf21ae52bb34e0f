import { type ReactElement, useState } from 'react';
import type { MentionContext } from '../../content/mention-typing';
import { ConfirmDialog } from '../../ui/alert-dialog';
import type { Composer } from './composer';

/** Mentioning this many people or more needs a confirmation. */
const MANY_MEMBERS = 50;

interface MassMentionQuestion {
  /** Sends at once, or after the user has confirmed the mention. */
  ask: (send: () => unknown) => void;
  /** Its place on the screen. */
  question: ReactElement;
}

export function useMassMentionQuestion(
  { state }: Composer,
  community: MentionContext | undefined,
): MassMentionQuestion {
  const [asked, setAsked] = useState<{ written: string; send: () => unknown } | null>(null);
  const count = community?.members.length ?? 0;
  const written = () => JSON.stringify([state.getState().text, state.getState().attachmentCaption]);
  return {
    ask(send) {
      const callsAll = state.getState().mentions.some(({ type }) => type === 'everyone' || type === 'here');
      if (callsAll && count >= MANY_MEMBERS) setAsked({ written: written(), send });
      else void send();
    },
    question: (
      <ConfirmDialog
        open={asked !== null}
        title={`Уведомление получат до ${count} участников. Отправить?`}
        confirmLabel="Отправить"
        // Another device may have changed the draft meanwhile.
        onConfirm={() => (asked?.written === written() ? asked.send() : undefined)}
        onClose={() => setAsked(null)}
      />
    ),
  };
}

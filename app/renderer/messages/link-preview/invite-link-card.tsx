/*
 * Draws the card of an invitation link and fetches its details from the service. The card either
 * asks at once or first offers a button, and `isAsked` records which of the two holds. Until the
 * answer comes, a matching snapshot can fill the card; afterwards the answer alone counts, even if
 * it is null. The button that opens the invitation is there with or without details.
 */
import { API_ORIGIN } from '@nadri/shared/configuration';
import { fetchNadriPreview, type InvitePreview } from '@nadri/shared/e2ee/nadri-link-preview';
import { useEffect, useState } from 'react';
import { participantCountLabel } from '../../content/participant-count';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import styles from './message-link-preview.module.css';
import { UNSEEN_TEXT } from './unseen-text';

interface InviteLinkCardProps {
  url: string;
  token: string;
  compact: boolean;
  protectedContent: boolean;
  snapshot?: InvitePreview | undefined;
}

const KINDS = {
  group: { label: 'Групповой чат', open: 'Открыть групповой чат' },
  community: { label: 'Сообщество', open: 'Перейти в сообщество' },
  unknown: { label: 'Приглашение в Nadri', open: 'Открыть приглашение' },
};

/** An invitation to a group or community. In a protected chat the service is asked only when the reader clicks. */
export function InviteLinkCard({ url, token, compact, protectedContent, snapshot }: InviteLinkCardProps) {
  const { openInvite } = usePageActions();
  // A card in the composer asks at once even in a protected chat, because `compact` outweighs
  // `protectedContent`.
  const isShownAtOnce = !protectedContent || compact;
  const [isAsked, setAsked] = useState(isShownAtOnce);
  // The addresses must be equal as strings. In a sent message of a protected chat the snapshot is
  // not used at all.
  const known = isShownAtOnce && snapshot?.url === url ? snapshot : undefined;
  // Undefined means no answer yet, null that no invitation was found. `openInvite` is told about
  // this value and not about the snapshot: its second argument is true only after a successful
  // fetch.
  const [invite, setInvite] = useState<InvitePreview | null | undefined>();

  useEffect(() => {
    if (!isAsked) return;
    // An answer for an earlier address, or one that arrives after unmounting, is dropped.
    let isCurrent = true;
    void fetchNadriPreview(url, API_ORIGIN).then((found) => isCurrent && setInvite(found));
    return () => {
      isCurrent = false;
    };
  }, [url, isAsked]);

  const shown = invite === undefined ? known : invite;
  // A card that has not asked must get past this line, or its button for asking would never
  // appear.
  if (isAsked && shown === undefined) return <div className={styles.loading} aria-hidden="true" />;
  const kind = KINDS[shown?.kind ?? 'unknown'];
  // Spreading splits by code points, so an emoji made of a surrogate pair is not cut in half:
  // «Анна» gives «АН».
  const mark = shown ? [...shown.name].slice(0, 2).join('').toUpperCase() : 'N';
  return (
    <div className={styles.invite}>
      <span className={styles.avatar} aria-hidden="true">
        {shown?.avatar ? <img src={shown.avatar} alt="" /> : mark}
      </span>
      <span className={styles.text}>
        <small>{kind.label}</small>
        {shown && <b>{shown.name}</b>}
        {shown?.description && <span>{shown.description}</span>}
        {shown ? (
          <small>{participantCountLabel(shown.memberCount)}</small>
        ) : (
          <span>{isAsked ? 'Приглашение недоступно или больше не действует.' : UNSEEN_TEXT}</span>
        )}
      </span>
      <span className={styles.actions}>
        {!isAsked && (
          <Button small onClick={() => setAsked(true)}>
            Показать приглашение
          </Button>
        )}
        <Button
          small
          look={shown ? 'primary' : 'outline'}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => openInvite(token, !!invite)}
        >
          {kind.open}
        </Button>
      </span>
    </div>
  );
}

/*
 * Draws the card of a meeting link, with details that the service gives about the meeting.
 * `fetchMeetingCard` turns each failure into null, so the component has three states to tell
 * apart: undefined before an answer, null without details, and a card. A protected message begins
 * with a button, and the click on it sets `isAsked`, which starts the effect. The meeting can be
 * opened from here only when the answer says that it is open.
 */
import { API_ORIGIN, MEETINGS_WEB_ORIGIN } from '@nadri/shared/configuration';
import { ANONYMOUS_REQUEST, bounded } from '@nadri/shared/e2ee/bounded-response';
import { isPlainRecord } from '@nadri/shared/values';
import { Video } from 'lucide-react';
import { useEffect, useState } from 'react';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import styles from './message-link-preview.module.css';
import { UNSEEN_TEXT } from './unseen-text';

const ANSWER_LIMIT = 65_536;
const FETCH_TIMEOUT_MS = 4000;

interface MeetingCard {
  readonly title: string;
  readonly description: string;
  readonly isOpen: boolean;
}

/**
 * Missing and wrongly typed fields become an empty string, which the card's `||` then replaces
 * with its standard wording.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Null when nothing can be found out. */
async function fetchMeetingCard(meetingId: string): Promise<MeetingCard | null> {
  try {
    // The signal covers reading the body too, so an answer that starts quickly but trickles in is
    // also given up after four seconds.
    const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS);
    const response = await fetch(`${API_ORIGIN}/meetings/${meetingId}/card`, {
      ...ANONYMOUS_REQUEST,
      signal,
    });
    const card: unknown = JSON.parse(new TextDecoder().decode(await bounded(response, ANSWER_LIMIT)));
    // Valid JSON need not be an object: `null` or a list would otherwise be taken apart as if it
    // were a card.
    if (!isPlainRecord(card)) return null;
    const { title, description, status } = card;
    // Only the exact string `open` counts; with any other status, or none, the card has no button
    // for opening the meeting.
    return { title: textOf(title), description: textOf(description), isOpen: status === 'open' };
  } catch {
    // Timeouts, lost connections and malformed JSON all end here. The caller relies on it, as it
    // handles no rejection.
    return null;
  }
}

interface MeetingLinkCardProps {
  meetingId: string;
  compact: boolean;
  protectedContent: boolean;
}

/** A link to a meeting. In a protected chat the service is asked only when the reader clicks. */
export function MeetingLinkCard({ meetingId, compact, protectedContent }: MeetingLinkCardProps) {
  const { openMeeting } = usePageActions();
  // Read only at mounting. MessageLinkPreview gives the card its address as key, so a click for
  // one meeting does not carry over to the next.
  const [isAsked, setAsked] = useState(!protectedContent || compact);
  const [card, setCard] = useState<MeetingCard | null>();

  useEffect(() => {
    if (!isAsked) return;
    let isCurrent = true;
    // After cleanup the answer is ignored, though the request itself runs on until it ends or
    // times out.
    void fetchMeetingCard(meetingId).then((found) => isCurrent && setCard(found));
    return () => {
      isCurrent = false;
    };
  }, [meetingId, isAsked]);

  // With null the card is still drawn, with a note that details are unavailable and no buttons.
  // Before the click `card` is undefined too, but `isAsked` is false and the offer appears.
  if (isAsked && card === undefined) return <div className={styles.loading} aria-hidden="true" />;
  return (
    <div className={styles.invite}>
      {card && !compact && (
        <img
          className={styles.meeting}
          src={`${MEETINGS_WEB_ORIGIN}/meeting-card.png`}
          width={1200}
          height={630}
          alt=""
          referrerPolicy="no-referrer"
          onError={({ currentTarget }) => currentTarget.remove()}
        />
      )}
      <span className={styles.avatar} aria-hidden="true">
        <Video size={22} />
      </span>
      <span className={styles.text}>
        <small>Встреча Nadri</small>
        <b>{card?.title || 'Приглашение на встречу'}</b>
        <span>{card?.description || (isAsked ? 'Сведения о встрече сейчас недоступны.' : UNSEEN_TEXT)}</span>
      </span>
      {(!isAsked || card?.isOpen) && (
        <span className={styles.actions}>
          {!isAsked && (
            <Button small onClick={() => setAsked(true)}>
              Показать приглашение
            </Button>
          )}
          {card?.isOpen && (
            <Button
              small
              look="primary"
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => openMeeting(meetingId)}
            >
              Открыть встречу
            </Button>
          )}
        </span>
      )}
    </div>
  );
}

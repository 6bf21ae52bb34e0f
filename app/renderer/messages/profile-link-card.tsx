/*
 * Draws a plain message text with profile cards standing where its first profile links were, and
 * loads the profile behind each card. MessageWithProfileCards cuts the text at the links, hands
 * the pieces between them to the caller's `renderText` and puts a ProfileLinkCard at each cut. A
 * card gets its profile through useLinkedProfile, which asks what `linkedProfilesOf` returns for
 * the client. Two empty answers differ: `undefined` is still loading, `null` is a profile that
 * cannot be shown.
 */
import type { Mention } from '@nadri/api-client';
import { type ReactNode, useEffect, useState } from 'react';
import { type LinkedProfile, linkedProfilesOf, type ProfileLinkClient } from '../content/linked-profiles';
import { mentionsInRange, profileAvatarUrl, splitProfileLinks } from '../content/profile-links';
import { Button } from '../ui/button';
import { UserAvatar } from '../ui/user-avatar';
import styles from './profile-link-card.module.css';

interface ProfileLinkCardProps {
  username: string;
  client: ProfileLinkClient;
  onWrite: (username: string) => Promise<unknown>;
}

/** A profile that was loaded before is shown at once, so that rows keep their height while scrolling. */
function useLinkedProfile(username: string, client: ProfileLinkClient): LinkedProfile | undefined {
  const profiles = linkedProfilesOf(client);
  const [loaded, setLoaded] = useState<{ username: string; profile: LinkedProfile }>();
  useEffect(() => {
    // Cleared when the username or the client changes and on unmount, so that a slow answer for an
    // earlier name cannot overwrite the state of the present one.
    let isCurrent = true;
    void profiles.load(username).then((profile) => {
      if (isCurrent) setLoaded({ username, profile });
    });
    return () => {
      isCurrent = false;
    };
  }, [profiles, username]);
  // `loaded` outlives a change of username, so it counts only for the name it was loaded for.
  // Until the new load ends, `peek` answers, and its `undefined` makes the card draw the loading
  // box.
  return loaded?.username === username ? loaded.profile : profiles.peek(username);
}

export function ProfileLinkCard({ username, client, onWrite }: ProfileLinkCardProps) {
  const profile = useLinkedProfile(username, client);
  const [writing, setWriting] = useState(false);

  if (profile === undefined)
    return <div data-slot="link-card" className={styles.loading} aria-hidden="true" />;
  if (profile === null) {
    return (
      <div data-slot="link-card" className={styles.card}>
        <span className={styles.unavailable}>Профиль недоступен</span>
      </div>
    );
  }

  // `writing` keeps the button busy and disabled until `onWrite` settles. The catch lets a
  // rejected promise reach the line that enables the button again.
  const write = async () => {
    setWriting(true);
    // The chat or its failure shows elsewhere; here the button only becomes usable again.
    await onWrite(username).catch(() => undefined);
    setWriting(false);
  };
  return (
    <div data-slot="link-card" className={styles.card}>
      <div className={styles.person}>
        <UserAvatar
          userId={profile.id}
          avatarUrl={profileAvatarUrl(client, profile.avatarUrl)}
          label={profile.displayName}
          size="lg"
          className={styles.avatar}
        />
        <div className={styles.names}>
          <strong>
            <bdi>{profile.displayName}</bdi>
          </strong>
          <span>@{profile.username ?? username}</span>
        </div>
      </div>
      <Button
        wide
        busy={writing}
        disabled={writing}
        aria-label={`Начать чат с пользователем ${profile.displayName}`}
        onClick={(event) => {
          // The card sits inside a message row, so the click must not reach handlers further up.
          event.stopPropagation();
          void write();
        }}
      >
        Начать чат с пользователем
      </Button>
    </div>
  );
}

/** Further links stay links: a message could hold thousands. */
export const MAX_PROFILE_CARDS = 10;

interface MessageWithProfileCardsProps {
  text: string;
  mentions?: readonly Mention[];
  client: ProfileLinkClient;
  onWrite: (username: string) => Promise<unknown>;
  renderText: (text: string, mentions: Mention[] | undefined) => ReactNode;
}

/** A plain text in which cards take the place of the links to profiles. */
export function MessageWithProfileCards({
  text,
  mentions,
  client,
  onWrite,
  renderText,
}: MessageWithProfileCardsProps) {
  const links = splitProfileLinks(text).filter((segment) => segment.kind === 'profile');
  // An eleventh link gets no cut of its own: it stays inside the last piece, which goes to
  // `renderText` as ordinary text.
  const cards = links.slice(0, MAX_PROFILE_CARDS);
  // Draws text[start, end) without the white space around it. Mention positions count from the
  // start of the whole text, so the range is moved by what was trimmed: a piece "  hi " starting
  // at 10 is drawn as "hi" with the mentions of 12 to 14. A piece of nothing but white space, as
  // between two neighbouring links, draws nothing.
  const drawText = (start: number, end: number) => {
    const part = text.slice(start, end);
    const trimmed = part.trim();
    if (!trimmed) return null;
    const first = start + part.indexOf(trimmed);
    return <div>{renderText(trimmed, mentionsInRange(mentions, first, first + trimmed.length))}</div>;
  };
  // Each card is preceded by the text since the end of the previous card, or since 0 for the
  // first. What follows the last card is drawn at the end; without cards that is the whole text.
  return (
    <div className={styles.column}>
      {cards.map((card, index) => (
        <div key={card.start} className={styles.column}>
          {drawText(cards[index - 1]?.end ?? 0, card.start)}
          <ProfileLinkCard username={card.username} client={client} onWrite={onWrite} />
        </div>
      ))}
      {drawText(cards.at(-1)?.end ?? 0, text.length)}
    </div>
  );
}

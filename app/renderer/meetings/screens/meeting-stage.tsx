/*
 * Draws the shared screens and the people of a meeting as two groups of tiles. The stage reads
 * people and raised hands from the visit's store and hands each person object to memoised tiles,
 * which skip drawing while their props stay the same. Someone who presents gets a tile in both
 * groups, one for the screen and one for the person. The person tile also serves before joining,
 * where isPreview hides what the microphone's state would say.
 */
import { AudioLines, Hand, Mic, MicOff } from 'lucide-react';
import { memo } from 'react';
import { UserAvatar } from '../../ui/user-avatar';
import type { MeetingPerson } from '../meeting-people';
import type { MeetingVisit } from '../meeting-visit';
import styles from './meeting-stage.module.css';
import { MeetingVideo } from './meeting-video';
import { useVisitState } from './room-context';

/** More tiles than this change nothing in the layout. */
const LARGEST_COUNT = 7;

/**
 * The stylesheet gets the number of tiles, not of people: 3 people of whom 1 presents count as 4,
 * and 6 people with 2 screens make 8, which is capped to 7.
 */
export function MeetingStage({ visit }: { visit: MeetingVisit }) {
  const people = useVisitState(visit, (state) => state.people);
  const raisedHands = useVisitState(visit, (state) => state.raisedHands);
  // Filtered outside the selector on purpose: zustand compares selected values by identity, and a
  // filter in there would give a new array at every read.
  const presenters = people.filter(({ screen }) => screen);
  return (
    <section
      className={styles.stage}
      aria-label="Участники встречи"
      data-count={Math.min(people.length + presenters.length, LARGEST_COUNT)}
      data-presenting={presenters.length > 0 || undefined}
    >
      <div className={styles.screens}>
        {presenters.map((person) => (
          <ScreenTile key={person.identity} person={person} />
        ))}
      </div>
      <div className={styles.people}>
        {people.map((person) => (
          <MeetingTile key={person.identity} person={person} handRaised={raisedHands.has(person.identity)} />
        ))}
      </div>
    </section>
  );
}

const ScreenTile = memo(function ScreenTile({ person }: { person: MeetingPerson }) {
  const { name, isSelf, screen } = person;
  return (
    <article className={styles.tile} data-presentation="" aria-label={`Экран: ${name}`}>
      {screen && <MeetingVideo track={screen} isSelf={isSelf} isScreen />}
      <footer className={styles.footer}>
        <span className={styles.name}>{`Экран: ${name}${isSelf ? ' (Вы)' : ''}`}</span>
      </footer>
    </article>
  );
});

interface MeetingTileProps {
  person: MeetingPerson;
  handRaised?: boolean;
  /** Before joining: that nobody hears the user yet doesn't tell how they will enter. */
  isPreview?: boolean;
}

/**
 * Someone without a camera track gets the avatar instead of a video. An empty name is shown as
 * "Вы", and the "(Вы)" suffix is then left out so that the word doesn't appear twice.
 */
export const MeetingTile = memo(function MeetingTile({ person, handRaised, isPreview }: MeetingTileProps) {
  const { identity, name, isSelf, isMuted, camera } = person;
  // Being muted wins over the speaking flag, so the frame, the icon and the spoken label can't
  // contradict each other.
  const isSpeaking = person.isSpeaking && !isMuted;
  const shownName = name || 'Вы';
  const [MicrophoneIcon, microphone] = isMuted
    ? ([MicOff, 'Микрофон выключен'] as const)
    : isSpeaking
      ? ([AudioLines, 'Говорит'] as const)
      : ([Mic, 'Микрофон включён'] as const);
  // Entries that don't apply are false or empty and get filtered out before joining. The user's
  // own muted tile with the name Анна reads "Анна, Вы, микрофон выключен"; without a name it reads
  // "Вы, микрофон выключен".
  const label = [
    shownName,
    isSelf && name && 'Вы',
    isMuted && !isPreview && 'микрофон выключен',
    isSpeaking && 'говорит',
  ];
  return (
    <article
      className={styles.tile}
      data-speaking={isSpeaking || undefined}
      aria-label={label.filter(Boolean).join(', ')}
    >
      {camera ? (
        <MeetingVideo track={camera} isSelf={isSelf} />
      ) : (
        <UserAvatar userId={identity} label={shownName} className={styles.avatar ?? ''} />
      )}
      <footer className={styles.footer}>
        <span className={styles.name}>
          {shownName}
          {isSelf && shownName !== 'Вы' && ' (Вы)'}
        </span>
        {handRaised && (
          <span className={styles.hand} role="img" aria-label={`Поднятая рука: ${shownName}`}>
            <Hand size={13} strokeWidth={2.4} aria-hidden="true" />
            <span>Просит слово</span>
          </span>
        )}
        {!isPreview && (
          <span
            className={styles.microphone}
            data-muted={isMuted || undefined}
            role="img"
            aria-label={microphone}
          >
            <MicrophoneIcon size={16} aria-hidden="true" />
          </span>
        )}
      </footer>
    </article>
  );
});

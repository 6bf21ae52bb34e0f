/*
 * Draws the avatars of people and of things that are not people. Both components hand a given URL
 * to `AvatarPicture` and put a fallback beside it in the same `Avatar.Root`, so there is something
 * to see while no picture has loaded. The fallback is an SVG face for a person and letters for the
 * rest, and both take their background colour from what `facePartsOf` makes of the id.
 */
import { Avatar } from '@base-ui/react/avatar';
import { useEffect } from 'react';
import { AvatarPicture } from './avatar-picture';
import { animateFaces } from './face-motion';
import { facePartsOf } from './generated-face';
import styles from './user-avatar.module.css';

interface UserAvatarProps {
  userId: string;
  avatarUrl?: string | null;
  label: string;
  /** May set `--avatar-size`. */
  className?: string;
  size?: 'sm' | 'default' | 'lg';
  imageAlt?: string;
  /** Adds the green dot. */
  online?: boolean;
}

/** A person's picture, or a face made from the user id. */
export function UserAvatar({
  userId,
  avatarUrl,
  label,
  className,
  size = 'default',
  imageAlt = '',
  online,
}: UserAvatarProps) {
  // `online || undefined` leaves the attribute out for false; a plain false would be written as
  // "false" and still match a selector that asks only for the attribute.
  return (
    <Avatar.Root
      role="img"
      aria-label={label}
      data-user-avatar-id={userId}
      data-size={size}
      data-online={online || undefined}
      className={[styles.avatar, className].filter(Boolean).join(' ')}
    >
      {avatarUrl && <AvatarPicture src={avatarUrl} alt={imageAlt} className={styles.picture} />}
      <Avatar.Fallback className={styles.fallback}>
        <GeneratedFace userId={userId} />
      </Avatar.Fallback>
    </Avatar.Root>
  );
}

function GeneratedFace({ userId }: { userId: string }) {
  // Whatever `animateFaces` returns becomes the effect's cleanup. The empty list ties it to the
  // mounting of the face, so a new user id does not run it again.
  useEffect(animateFaces, []);
  const { ground, eyes, mouth, blinkGroup } = facePartsOf(userId);
  return (
    <svg
      viewBox="0 0 40 40"
      className={styles.face}
      style={{ background: `var(--person-${ground})` }}
      aria-hidden="true"
    >
      <g data-face="">
        <path d={eyes} className={styles.eyes} data-blinks={blinkGroup} />
        <path d={mouth} />
      </g>
    </svg>
  );
}

interface LetterAvatarProps {
  /** Of the group, chat or community; chooses the colour. */
  id: string;
  /**
   * Shown as they are; the caller does the shortening.
   */
  letters: string;
  avatarUrl?: string | null;
  label: string;
  className?: string;
}

/** For what is not a person: its picture, or one or two letters of its name. */
export function LetterAvatar({ id, letters, avatarUrl, label, className }: LetterAvatarProps) {
  return (
    <Avatar.Root
      role="img"
      aria-label={label}
      className={[styles.avatar, className].filter(Boolean).join(' ')}
    >
      {avatarUrl && <AvatarPicture src={avatarUrl} alt="" className={styles.picture} />}
      <Avatar.Fallback
        className={`${styles.fallback} ${styles.letters}`}
        style={{ background: `var(--person-${facePartsOf(id).ground})` }}
        aria-hidden="true"
      >
        {letters}
      </Avatar.Fallback>
    </Avatar.Root>
  );
}

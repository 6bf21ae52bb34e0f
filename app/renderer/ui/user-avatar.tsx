import { Avatar } from '@base-ui/react/avatar';
import { useEffect } from 'react';
import { facePartsOf } from './generated-face';
import { followPointer } from './pointer-following';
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
  return (
    <Avatar.Root
      role="img"
      aria-label={label}
      data-user-avatar-id={userId}
      data-size={size}
      data-online={online || undefined}
      className={[styles.avatar, className].filter(Boolean).join(' ')}
    >
      {avatarUrl && (
        <Avatar.Image src={avatarUrl} alt={imageAlt} draggable={false} className={styles.picture} />
      )}
      <Avatar.Fallback className={styles.fallback}>
        <GeneratedFace userId={userId} />
      </Avatar.Fallback>
    </Avatar.Root>
  );
}

function GeneratedFace({ userId }: { userId: string }) {
  useEffect(followPointer, []);
  const { ground, eyes, mouth, blinkDelay } = facePartsOf(userId);
  return (
    <svg
      viewBox="0 0 40 40"
      className={styles.face}
      style={{ background: `var(--person-${ground})` }}
      aria-hidden="true"
    >
      <g data-follows-pointer="">
        <path d={eyes} className={styles.eyes} style={{ animationDelay: `${-blinkDelay}s` }} />
        <path d={mouth} />
      </g>
    </svg>
  );
}

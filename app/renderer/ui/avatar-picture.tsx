/*
 * Draws an avatar image that keeps a retry in a module-wide set while its load has failed; running
 * the retry changes the image's key, so it is mounted and loaded afresh.
 */
import { Avatar } from '@base-ui/react/avatar';
import { type ComponentProps, useEffect, useState } from 'react';

const retries = new Set<() => void>();

/** Loads the pictures again that could not be loaded, when the connection is back. */
export function retryAvatarPictures(): void {
  // Walks a copy, since a retry can lead to changes in the set.
  for (const retry of [...retries]) retry();
}

export function AvatarPicture({ className, ...picture }: ComponentProps<typeof Avatar.Image>) {
  const [attempt, setAttempt] = useState(0);
  const [isFailed, setFailed] = useState(false);
  useEffect(() => {
    if (!isFailed) return;
    const retry = () => setAttempt((count) => count + 1);
    retries.add(retry);
    return () => void retries.delete(retry);
  }, [isFailed]);
  return (
    <Avatar.Image
      key={attempt}
      draggable={false}
      className={className}
      onLoadingStatusChange={(status) => setFailed(status === 'error')}
      {...picture}
    />
  );
}

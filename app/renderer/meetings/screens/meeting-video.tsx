/*
 * Plays one camera or screen track in a video element, for as long as the component is mounted
 * with that track.
 */
import { useEffect, useRef } from 'react';
import type { MeetingVideoTrack } from '../meeting-people';
import styles from './meeting-stage.module.css';

interface MeetingVideoProps {
  track: MeetingVideoTrack;
  isSelf: boolean;
  isScreen?: boolean;
}

export function MeetingVideo({ track, isSelf, isScreen = false }: MeetingVideoProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const element = video.current!;
    track.attach(element);
    // Cleans up the element captured above, since React has already emptied the ref on unmount. A
    // changed track runs this before the new one is attached.
    return () => {
      track.detach(element);
      element.srcObject = null;
    };
  }, [track]);
  const label = isScreen ? 'Демонстрация экрана' : isSelf ? 'Ваша камера' : 'Камера участника';
  return (
    <video
      ref={video}
      className={styles.video}
      data-mirrored={(isSelf && !isScreen) || undefined}
      data-screen={isScreen || undefined}
      aria-label={label}
      autoPlay
      playsInline
      muted
    />
  );
}

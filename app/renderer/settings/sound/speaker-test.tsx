/*
 * Fetches a bundled sound from the platform and plays it on request, with one button that starts
 * and stops it. Each start stores its own cleanup in the end ref; stopping, the natural end of the
 * sound, a failure and unmounting all go through that cleanup.
 */
import { Square, Volume2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../../ui/button';
import parts from '../section-parts.module.css';
import { useSettingsServices } from '../settings-services';
import styles from './sound-settings.module.css';

/** Plays one of the application's own sounds on the system's output. */
export function SpeakerTest() {
  const { platform } = useSettingsServices();
  const [phase, setPhase] = useState<'idle' | 'starting' | 'playing'>('idle');
  const [failed, setFailed] = useState(false);
  const end = useRef<() => void>(() => {});
  useEffect(() => () => end.current(), []);

  const stop = () => {
    end.current();
    setPhase('idle');
  };
  const start = async () => {
    let isCurrent = true;
    let audio: HTMLAudioElement | undefined;
    // Clearing isCurrent tells the pending steps of this run to give up. Dropping audio afterwards
    // makes a second call harmless, so the object URL is revoked once.
    end.current = () => {
      isCurrent = false;
      audio?.pause();
      if (audio) URL.revokeObjectURL(audio.src);
      audio = undefined;
    };
    setPhase('starting');
    setFailed(false);
    try {
      const bytes = await platform.getSystemSoundData('voice-join');
      // Stopped while the bytes were loading: no audio element exists yet, and none may be created
      // now.
      if (!isCurrent) return;
      audio = new Audio(URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: 'audio/mpeg' })));
      audio.addEventListener('ended', () => isCurrent && stop());
      await audio.play();
      if (isCurrent) setPhase('playing');
    } catch {
      // Pausing an element whose play() is pending rejects that promise, which is no failure to
      // report.
      if (!isCurrent) return;
      stop();
      setFailed(true);
    }
  };
  const isPlaying = phase === 'playing';
  return (
    <div className={styles.test}>
      <Button small busy={phase === 'starting'} onClick={isPlaying ? stop : start}>
        {isPlaying ? <Square aria-hidden="true" /> : <Volume2 aria-hidden="true" />}
        {isPlaying ? 'Остановить звук' : 'Проверить динамики'}
      </Button>
      <p>Короткий локальный сигнал прозвучит через системное устройство по умолчанию.</p>
      {failed && (
        <p role="alert" className={parts.failure}>
          Не удалось воспроизвести локальный звук через системное устройство по умолчанию.
        </p>
      )}
    </div>
  );
}

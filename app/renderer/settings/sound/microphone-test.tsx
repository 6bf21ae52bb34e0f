/*
 * Records a short phrase and plays it back on the chosen output device. The VoiceNoteRecorder
 * holds the phase, samples, finished recording and error in its store, and the components here
 * only start, stop and display it. MicrophoneTest shows Level while recording and Preview once
 * there is a recording. Level follows the samples outside of React, and Preview owns the object
 * URL it plays from.
 */
import { Mic, Square } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { openMicrophoneStream } from '../../audio/microphone';
import { outputSinkId } from '../../audio/output-device';
import { VoiceNoteRecorder } from '../../audio/recording/voice-note-recorder';
import type { VoiceRecording } from '../../audio/recording/voice-recording';
import { Button } from '../../ui/button';
import parts from '../section-parts.module.css';
import styles from './sound-settings.module.css';

/**
 * The hint shown while recording spells out the 10 seconds, so the two must be changed together.
 */
const LONGEST_TEST_MS = 10_000;

/** Records a phrase to listen to. The recording never leaves the page. */
export function MicrophoneTest({ outputDeviceId }: { outputDeviceId: string }) {
  // The initializer runs once per mount, so every render works with the same recorder.
  const [recorder] = useState(
    () =>
      new VoiceNoteRecorder(
        () => openMicrophoneStream(),
        () => {},
        'Тестовая запись не поддерживается в этой версии приложения.',
      ),
  );
  // Three narrow selectors instead of the whole state: otherwise each new sample would re-render
  // the component.
  const phase = useStore(recorder.state, (state) => state.phase);
  const preview = useStore(recorder.state, (state) => state.preview);
  const error = useStore(recorder.state, (state) => state.error);
  // Finishing counts as recording, so the meter and the stop button stay until the recorder is
  // done, and the time limit below isn't started over between the two phases.
  const isRecording = phase === 'recording' || phase === 'finishing';
  useEffect(() => () => recorder.cancel(), [recorder]);
  // Stopping early clears the timer: after a stop at 4 seconds, the remaining 6 can't cut a later
  // recording short.
  useEffect(() => {
    if (!isRecording) return;
    const limit = setTimeout(() => recorder.stop(), LONGEST_TEST_MS);
    return () => clearTimeout(limit);
  }, [isRecording, recorder]);

  return (
    <div className={styles.test}>
      <Button
        small
        busy={phase === 'starting'}
        onClick={() => (isRecording ? recorder.stop() : void recorder.start())}
      >
        {isRecording ? <Square aria-hidden="true" /> : <Mic aria-hidden="true" />}
        {isRecording ? 'Остановить тест' : 'Начать тест микрофона'}
      </Button>
      <p>
        {isRecording
          ? 'Запись остановится автоматически через 10 секунд.'
          : 'Запишите короткую фразу и прослушайте результат.'}
      </p>
      {isRecording && <Level recorder={recorder} />}
      {preview && <Preview recording={preview} outputDeviceId={outputDeviceId} />}
      {error && (
        <p role="alert" className={parts.failure}>
          {error}
        </p>
      )}
    </div>
  );
}

/** Updated without React, as it changes many times a second. */
function Level({ recorder }: { recorder: VoiceNoteRecorder }) {
  const element = useRef<HTMLDivElement>(null);
  // The function that subscribe returns serves as the cleanup and ends the subscription on
  // unmount.
  useEffect(
    () =>
      recorder.state.subscribe(({ samples }) => {
        const meter = element.current;
        if (!meter) return;
        // Uses the newest sample as a share of full scale: 0.426 gives 43, announced as 43% and
        // drawn at a width of 0.43. With no samples yet the level is 0.
        const level = Math.round((samples.at(-1) ?? 0) * 100);
        meter.setAttribute('aria-valuenow', String(level));
        meter.setAttribute('aria-label', `Уровень микрофона: ${level}%`);
        // The bar has to remain the first child of the meter, as it is found by position.
        (meter.firstElementChild as HTMLElement).style.scale = `${level / 100} 1`;
      }),
    [recorder],
  );
  return (
    <div
      ref={element}
      role="progressbar"
      aria-label="Уровень микрофона: 0%"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={0}
      className={styles.level}
    >
      <span />
    </div>
  );
}

function Preview({ recording, outputDeviceId }: { recording: VoiceRecording; outputDeviceId: string }) {
  const player = useRef<HTMLAudioElement>(null);
  const [unheard, setUnheard] = useState(false);
  useEffect(() => {
    const audio = player.current;
    if (!audio) return;
    // An object URL keeps the file in memory until it is revoked. The cleanup therefore pauses the
    // player and detaches the source before it revokes the URL, both for a new recording and on
    // unmount.
    const url = URL.createObjectURL(recording.file);
    audio.src = url;
    return () => {
      audio.pause();
      audio.removeAttribute('src');
      URL.revokeObjectURL(url);
    };
  }, [recording]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: applied again after another choice
  useEffect(() => {
    // Keeps the late answer for an earlier device from overwriting the result for the current one.
    let isCurrent = true;
    // The prop only triggers the effect, while outputSinkId supplies the device. Where the browser
    // has no setSinkId, the whole chain is skipped and no message appears. A rejection shows the
    // message, and a later success removes it.
    player.current?.setSinkId?.(outputSinkId()).then(
      () => isCurrent && setUnheard(false),
      () => isCurrent && setUnheard(true),
    );
    return () => {
      isCurrent = false;
    };
  }, [outputDeviceId]);
  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: the user's own words, just spoken */}
      <audio ref={player} controls aria-label="Тестовая запись" />
      {unheard && (
        <p role="alert" className={parts.failure}>
          Не удалось направить запись на выбранное устройство вывода.
        </p>
      )}
    </>
  );
}

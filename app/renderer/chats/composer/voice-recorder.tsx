/*
 * Records a voice note, plays it before it is sent, and shows the first unsent note with its
 * buttons to send it again or drop it. The recorder's store and the composer's `voiceNotes` decide
 * together what is on the screen, and a note passes from the one to the other through
 * `sendVoiceNote`. The components share state only through these two objects, so the notice and
 * the panel must be given the same pair.
 */
import { Mic, SendHorizontal, Square, X } from 'lucide-react';
import { type KeyboardEvent, type Ref, useEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import { VoiceMessagePlayer } from '../../attachments/audio/voice-message-player';
import { useFileObjectUrl } from '../../attachments/blobs/use-file-object-url';
import { openMicrophoneStream } from '../../audio/microphone';
import { VoiceNoteRecorder } from '../../audio/recording/voice-note-recorder';
import { formatMediaDuration } from '../../content/media-files';
import { useSignedIn } from '../../core/account-context';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import { VoiceWaveform } from '../../ui/voice-waveform';
import type { Composer, VoiceNote } from './composer';
import styles from './voice-recorder.module.css';

/** The recorder of one open composer. Leaving the screen drops an unsent recording. */
export function useVoiceNoteRecorder(
  composer: Composer,
  onRecording?: (isRecording: boolean) => void,
): VoiceNoteRecorder {
  // The recorder's callback is bound to one composer, so another composer needs another recorder.
  // Without the memo each render would make a new one and lose the recording that is under way.
  const recorder = useMemo(
    () =>
      new VoiceNoteRecorder(
        () => openMicrophoneStream(),
        (note) => composer.sendVoiceNote(note),
      ),
    [composer],
  );
  // The cleanup gets the recorder it was set up with, so a change of composer ends the old one,
  // too.
  useEffect(() => () => recorder.leave(), [recorder]);
  const { webApp } = useSignedIn().platform;
  const isBusy = useStore(recorder.state, ({ phase }) => phase !== 'idle');
  // The cleanup reports `false`, so nobody is left believing in a recording after the screen has
  // closed. It also runs when `onRecording` changes: a function made anew on each render would be
  // told `false` and then the current value each time.
  useEffect(() => {
    const tell = (busy: boolean) => {
      webApp?.setBusy('voice-recorder', busy);
      onRecording?.(busy);
    };
    tell(isBusy);
    return () => tell(false);
  }, [webApp, isBusy, onRecording]);
  return recorder;
}

interface VoiceProps {
  composer: Composer;
  recorder: VoiceNoteRecorder;
}

/** Why the microphone doesn't work, or why the shown note was not sent. */
export function VoiceFailure({ composer, recorder }: VoiceProps) {
  const error = useStore(recorder.state, (state) => state.error);
  const isBusy = useStore(recorder.state, ({ phase }) => phase !== 'idle');
  // Only the first note counts, the same one that `VoiceRecorder` shows.
  const unsentError = useStore(composer.state, ({ voiceNotes }) => voiceNotes[0]?.error);
  if (error) return <Notice tone="error" title={error} onClose={recorder.dismissError} />;
  // While the recorder is in use the panel is not about the unsent note, so its error waits until
  // the phase is `idle` again.
  if (isBusy || !unsentError) return null;
  return (
    <Notice tone="error" title="Не удалось отправить">
      {unsentError}
    </Notice>
  );
}

interface VoiceRecorderProps extends VoiceProps {
  /** A message is edited: what is recorded ends here and waits until the edit is over. */
  hidden: boolean;
  disabled: boolean;
  /** The text needs the room. */
  collapsed: boolean;
}

/** Records and plays a voice note, and shows unsent ones. */
export function VoiceRecorder({ composer, recorder, hidden, disabled, collapsed }: VoiceRecorderProps) {
  const phase = useStore(recorder.state, (state) => state.phase);
  const preview = useStore(recorder.state, (state) => state.preview);
  const [unsent] = useStore(composer.state, ({ voiceNotes }) => voiceNotes);

  // As the phase is a dependency, a recording that only gets going after `hidden` was set is
  // stopped as well.
  useEffect(() => {
    if (hidden && phase === 'recording') recorder.stop();
  }, [hidden, phase, recorder]);

  const isRecording = phase === 'recording' || phase === 'finishing';
  // A preview and an unsent note are both 'note', for they have the same buttons: going from one
  // to the other isn't a change that moves the focus.
  const shown = hidden ? null : isRecording ? 'recording' : preview || unsent ? 'note' : 'start';
  // Given to one button of whatever is shown: stop while recording, send for a note, otherwise
  // start.
  const next = useRef<HTMLButtonElement>(null);
  // Starts with the current value, so the first render never takes the focus.
  const lastShown = useRef(shown);
  // The pressed button is gone or takes no more clicks, and the keyboard's focus goes with it.
  useEffect(() => {
    // When a focused button is removed, the body becomes the active element. Somebody who is
    // typing in the text field meanwhile has the focus there, so it isn't taken from them.
    const isLost = document.activeElement?.matches('body, :disabled');
    if (lastShown.current !== shown && isLost) next.current?.focus();
    lastShown.current = shown;
  }, [shown]);

  // Stays below the hooks: React needs the same ones on each render, and the effect above must run
  // while hidden to stop the recording.
  if (hidden) return null;
  if (isRecording) {
    return (
      <div className={styles.panel}>
        <Live recorder={recorder} />
        <Controls
          onCancel={() => recorder.cancel()}
          onStop={phase === 'recording' ? () => recorder.stop() : undefined}
          onSend={() => recorder.finish()}
          sending={phase === 'finishing'}
          stopRef={next}
        />
      </div>
    );
  }
  // Comes before the unsent note: what was just recorded has to be sent or cancelled first.
  if (preview) {
    return (
      <div className={styles.panel} data-halo-host="">
        <Preview note={preview} />
        <Controls onCancel={() => recorder.cancel()} onSend={() => recorder.finish()} sendRef={next} />
      </div>
    );
  }
  // A null `error` means that the note is on its way: send is busy and cancel is disabled. With an
  // error both work, and send tries the same note again.
  if (unsent) {
    const { id, note, error } = unsent;
    return (
      <div className={styles.panel} data-halo-host="">
        <Preview key={id} note={note} />
        <Controls
          onCancel={error ? () => composer.discardVoiceNote(id) : undefined}
          onSend={() => composer.retryVoiceNote(id)}
          sending={!error}
          sendRef={next}
        />
      </div>
    );
  }
  return (
    <Button
      ref={next}
      onKeyDown={ignoreHeld}
      look="icon"
      className={styles.start}
      data-collapsed={collapsed || undefined}
      aria-label="Записать голосовое сообщение"
      title="Записать голосовое сообщение"
      busy={phase === 'starting'}
      disabled={disabled || collapsed}
      onClick={() => void recorder.start()}
    >
      <Mic size={18} aria-hidden="true" />
    </Button>
  );
}

/**
 * Subscribes to the whole state, apart from `VoiceRecorder`, which selects only the phase and the
 * preview: a new `elapsed` or new samples alone make only this part render again.
 */
function Live({ recorder }: { recorder: VoiceNoteRecorder }) {
  const { elapsed, samples } = useStore(recorder.state);
  return (
    <div className={styles.content}>
      <span className={styles.live} />
      <time>{formatMediaDuration(elapsed)}</time>
      <VoiceWaveform className={styles.wave} samples={samples} />
    </div>
  );
}

function Preview({ note: { file, duration, waveform } }: { note: VoiceNote }) {
  const url = useFileObjectUrl(file);
  // The player waits until there is a URL for the file.
  return (
    <div className={styles.content}>
      {url && <VoiceMessagePlayer compact attachment={{ url, duration, waveform, mimeType: file.type }} />}
    </div>
  );
}

/** The focus goes from button to button: an Enter held down would record, send and record again. */
function ignoreHeld(event: KeyboardEvent): void {
  // A button is clicked by Enter when the key goes down, so preventing the repeats is enough. The
  // first press has `repeat` false and still clicks.
  if (event.repeat && event.key === 'Enter') event.preventDefault();
}

interface ControlsProps {
  /**
   * Without `onCancel` or `onStop` its button is disabled, not removed, so the three buttons keep
   * their places.
   */
  onCancel?: (() => void) | undefined;
  onStop?: (() => void) | undefined;
  onSend: () => void;
  sending?: boolean;
  /**
   * Each panel gives one of the two refs, for the button that is to take over a lost focus.
   */
  stopRef?: Ref<HTMLButtonElement>;
  sendRef?: Ref<HTMLButtonElement>;
}

function Controls({ onCancel, onStop, onSend, sending, stopRef, sendRef }: ControlsProps) {
  return (
    <>
      <Button look="icon" aria-label="Отменить запись" title="Отмена" disabled={!onCancel} onClick={onCancel}>
        <X size={18} aria-hidden="true" />
      </Button>
      <Button
        ref={stopRef}
        onKeyDown={ignoreHeld}
        look="icon"
        aria-label="Остановить запись"
        title="Стоп"
        disabled={!onStop}
        onClick={onStop}
      >
        <Square size={18} aria-hidden="true" />
      </Button>
      <Button
        ref={sendRef}
        onKeyDown={ignoreHeld}
        look="primary"
        className={styles.send}
        aria-label="Отправить голосовое сообщение"
        title="Отправить"
        busy={sending ?? false}
        onClick={onSend}
      >
        <SendHorizontal size={18} aria-hidden="true" />
      </Button>
    </>
  );
}

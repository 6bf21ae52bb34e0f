/*
 * Draws the lobby, both before the first entry and after leaving. The name, the microphone choice
 * and the tested stream live in the room's state, so the form only reports changes and asks the
 * room to join. The consent to recording has its own store and decides whether the form can be
 * submitted. While the microphone is tested, its level is written straight to the page, past
 * React's rendering.
 */
import { Info, Mic, MicOff, UserPlus } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { LevelMeter } from '../../audio/live/level-meter';
import { Button } from '../../ui/button';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { RecordingConsentNotice } from '../recording/recording-consent-notice';
import { hasConsented } from '../recording/recording-notice';
import { DiagnosticsDownload } from './diagnostics-download';
import { MeetingDevices } from './meeting-devices';
import { MeetingTile } from './meeting-stage';
import { useMeetingRoom, useRoomState } from './room-context';
import styles from './screens.module.css';

export function JoinScreen() {
  const room = useMeetingRoom();
  const displayName = useRoomState((state) => state.displayName);
  const hasLeft = useRoomState((state) => state.hasLeft);
  // Also compared with the status text further down, so that the same words do not appear twice on
  // the screen.
  const title = hasLeft ? 'Вы вышли из встречи' : 'Готовы к разговору?';
  const statusText = useRoomState((state) => state.statusText);
  // Describes the user in the shape of a participant, so that the tile of the meeting can serve as
  // a preview before there is a visit. It is muted whatever the button in the form says.
  const person = {
    identity: 'meeting-self',
    name: displayName.trim(),
    isSelf: true,
    isMuted: true,
    isSpeaking: false,
    camera: null,
    screen: null,
  };
  return (
    <div className={styles.lobby}>
      <div className={styles.self}>
        <MeetingTile person={person} isPreview />
        <small>Камера выключена</small>
      </div>
      <div className={styles.join}>
        <h2>{title}</h2>
        <p className={styles.hint}>
          {hasLeft ? 'Можно вернуться, пока встреча открыта.' : 'Представьтесь, чтобы остальные узнали вас.'}
        </p>
        <JoinForm />
      </div>
      <div className={styles.more}>
        <Button small onClick={() => room.showPanel('invite')}>
          <UserPlus aria-hidden="true" />
          Пригласить
        </Button>
        <Button small aria-label="Сведения о встрече" onClick={() => room.showPanel('info')}>
          <Info aria-hidden="true" />
          Сведения
        </Button>
        {/* The window's status line reads it out. */}
        <p className={styles.hint} aria-hidden="true">
          {statusText !== title && statusText}
        </p>
        <DiagnosticsDownload />
      </div>
    </div>
  );
}

function JoinForm() {
  const room = useMeetingRoom();
  const displayName = useRoomState((state) => state.displayName);
  const busy = useRoomState((state) => state.busy);
  const isMicrophoneOff = useRoomState((state) => state.joinWithMicrophoneOff);
  // Until hasConsented accepts this state, the submit button is disabled.
  const recording = useStore(room.recordingNotice.state);
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew, which would
        // drop the room.
        event.preventDefault();
        // Not awaited: the submit button follows the room's busy flag instead.
        void room.joinMeeting();
      }}
    >
      <Field
        label="Как вас представить"
        required
        maxLength={80}
        autoComplete="nickname"
        value={displayName}
        onChange={({ target }) => room.setDisplayName(target.value)}
      />
      <MeetingDevices />
      <Button
        className={styles.toggle}
        aria-pressed={isMicrophoneOff}
        onClick={() => room.toggleJoinMicrophone()}
      >
        {isMicrophoneOff ? <MicOff size={18} aria-hidden="true" /> : <Mic size={18} aria-hidden="true" />}
        {isMicrophoneOff ? 'Войти с выключенным микрофоном' : 'Войти с включённым микрофоном'}
      </Button>
      <p className={styles.note}>
        {isMicrophoneOff
          ? 'Вы сможете слушать без доступа к микрофону.'
          : 'При входе мы запросим доступ к микрофону.'}{' '}
        Камеру можно включить во встрече.
      </p>
      <RecordingConsentNotice recording={room.recordingNotice} />
      {recording.error && <Notice title={recording.error} />}
      <MicrophoneTest />
      <Button
        type="submit"
        look="primary"
        busy={busy}
        busyLabel="Подключаемся…"
        disabled={!hasConsented(recording)}
      >
        Войти во встречу
      </Button>
    </form>
  );
}

/**
 * The stream in the room's state is the only sign of a running test: if there is one, the button
 * stops it, otherwise it starts one. No flag of its own can disagree with it.
 */
function MicrophoneTest() {
  const room = useMeetingRoom();
  const stream = useRoomState((state) => state.testedMicrophone);
  const busy = useRoomState((state) => state.busy);
  const toggle = () => (stream ? room.stopMicrophoneTest() : void room.startMicrophoneTest());
  // While the room is busy, the button is marked with aria-disabled and loses its handler. The
  // real disabled attribute would take it out of the tab order.
  return (
    <div className={styles.test}>
      {/* One button, which keeps the focus. */}
      <Button aria-disabled={busy || undefined} onClick={busy ? undefined : toggle}>
        {stream ? 'Остановить проверку' : 'Проверить микрофон'}
      </Button>
      {stream && <MicrophoneLevel stream={stream} />}
    </div>
  );
}

/** Moves while nothing else is drawn again. */
function MicrophoneLevel({ stream }: { stream: MediaStream }) {
  const meter = useRef<HTMLMeterElement>(null);
  // Runs again for another stream, and each run has its own LevelMeter, which its cleanup closes.
  useEffect(() => {
    const levels = new LevelMeter();
    let frame = 0;
    const draw = () => {
      // Multiplied by 5 to make quiet speech visible: a level of 0.1 fills half of the bar, and
      // from 0.2 on it is full. The limit keeps the value within the meter's maximum of 1.
      meter.current!.value = Math.min(1, 5 * levels.measure(stream));
      frame = requestAnimationFrame(draw);
    };
    draw();
    // Each draw requests the next one, so without cancelling the loop would go on measuring with a
    // closed LevelMeter.
    return () => {
      cancelAnimationFrame(frame);
      levels.close();
    };
  }, [stream]);
  // The value prop is 0 on each render, and React writes a prop only when it changes, so a redraw
  // does not reset what draw has set.
  return (
    <meter ref={meter} className={styles.level} aria-label="Уровень микрофона" min={0} max={1} value={0} />
  );
}

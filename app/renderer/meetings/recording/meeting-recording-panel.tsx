/*
 * Shows the state of a meeting's recording, the organizer's controls, the account's own recordings
 * and the question for consent. One MeetingRecordings object holds the shared state: the panel
 * creates and starts it, the inner components subscribe to its store, and clicks call its methods.
 * Nothing is fetched here; what the user sees changes when polling or an action updates the store.
 */
import { ChevronDown } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover';
import { ToggleGroup, ToggleGroupItem } from '../../ui/toggle-group';
import type { MeetingsClient } from '../meetings-client';
import { ConsentDialog } from './consent-dialog';
import styles from './meeting-recording-panel.module.css';
import { isActive, MeetingRecordings } from './meeting-recordings';
import {
  CAPTURE_MAY_CONTINUE,
  type MeetingRecording,
  meetingRecordingModeLabel,
  modeInText,
  RECORDING_STATES,
  type RecordingMode,
} from './recordings';

export interface MeetingRecordingPanelProps {
  /**
   * Part of the request paths for this meeting. With null, polling does not read a current
   * recording.
   */
  link: string | null;
  /**
   * Adds the controls for requesting and stopping; a user who is not the host still gets status,
   * own recordings and the consent question.
   */
  isHost: boolean;
  client: MeetingsClient;
  /** Null while the user is outside the meeting. */
  leaveToken: string | null;
}

/** Stands under every screen of the meeting, with a new instance for each link and leave token. */
export function MeetingRecordingPanel(props: MeetingRecordingPanelProps) {
  // Kept from the first render, so later values of `link`, `client` or `leaveToken` never reach
  // this object. The parent has to remount the panel when they change.
  const [recording] = useState(() => new MeetingRecordings(props));
  const { isEnabled, isUnavailable, current, recordings, error } = useStore(recording.state);
  // `start` returns the function that aborts polling, which React calls on unmount.
  useEffect(() => recording.start(), [recording]);
  const isInside = props.leaveToken !== null;

  // Also the case before the service has answered. If that first check fails inside a meeting, the
  // user is warned, because a recording can't be ruled out; a 404 clears both flags and shows
  // nothing.
  if (!isEnabled) {
    return isInside && isUnavailable ? (
      <p role="status" className={styles.status}>
        Статус записи недоступен. Медиа может записываться.
      </p>
    ) : null;
  }
  // Outside a meeting the panel appears only when there are recordings to list or the list could
  // not be read.
  if (!isInside && recordings.length === 0 && !isUnavailable) return null;
  return (
    <div className={styles.panel}>
      <p role="status" className={styles.status} data-state={current?.state}>
        {isUnavailable ? 'Статус записи недоступен. Проверьте связь.' : current && describe(current)}
      </p>
      {current?.failure && <p className={styles.failure}>{current.failure}</p>}
      {props.isHost && isInside && <Controls recording={recording} />}
      {recordings.length > 0 && <OwnRecordings recording={recording} />}
      {error && <Notice tone="error" title={error} onClose={() => recording.closeError()} />}
      {isInside && <ConsentDialog recording={recording} />}
    </div>
  );
}

/**
 * An unconfirmed stop takes precedence over the state, so a recording is not presented as finished
 * while capture may go on. Otherwise 'ready' with 'audio' gives "Запись готова: только звук", and
 * a state missing from the table gets the general wording.
 */
function describe({ captureMayContinue, state, mode }: MeetingRecording): string {
  if (captureMayContinue) return CAPTURE_MAY_CONTINUE;
  return `${RECORDING_STATES[state]?.label ?? 'Статус записи уточняется'}: ${modeInText(mode)}`;
}

/** For the organizer. */
function Controls({ recording }: { recording: MeetingRecordings }) {
  const { current, mode, isBusy, isUnavailable } = useStore(recording.state);
  // True from 'consenting' through 'processing'. Meanwhile the mode is locked and shows that of
  // the recording: with 'audio' chosen and a video recording active, the toggle shows video and
  // returns to audio afterwards. Stopping stays possible while the status is unavailable;
  // requesting does not.
  const isRunning = isActive(current);
  return (
    <>
      <ToggleGroup<RecordingMode>
        size="sm"
        spacing={0}
        aria-label="Режим записи"
        value={[isRunning && current ? current.mode : mode]}
        disabled={isBusy || isRunning}
        onValueChange={([next]) => next && recording.setMode(next)}
      >
        <ToggleGroupItem value="audio">Только звук</ToggleGroupItem>
        <ToggleGroupItem value="video">Звук и видео</ToggleGroupItem>
      </ToggleGroup>
      {/* One button, which keeps the focus. */}
      <Button
        small
        busy={isBusy}
        data-purpose={isRunning ? 'stop' : 'request'}
        disabled={!isRunning && isUnavailable}
        onClick={isRunning ? recording.stop : recording.request}
      >
        {isRunning ? 'Остановить запись' : 'Запросить запись'}
      </Button>
    </>
  );
}

/**
 * Lists what the account has recorded, with download and deletion. A running download disables the
 * other download buttons but not deletion, since `downloadingId` and `isBusy` are separate.
 */
function OwnRecordings({ recording }: { recording: MeetingRecordings }) {
  const { recordings, isBusy, downloadingId } = useStore(recording.state);
  const [isOpen, setOpen] = useState(false);
  // The recording awaiting confirmation; null keeps the dialog closed. It is held here, outside
  // the popover, so the dialog can outlive the list that opened it.
  const [deleted, setDeleted] = useState<MeetingRecording | null>(null);
  return (
    <>
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger render={<Button small look="quiet" />}>
          {`Мои записи встреч (${recordings.length})`}
          <ChevronDown size={16} aria-hidden="true" />
        </PopoverTrigger>
        <PopoverContent label="Мои записи встреч" className={styles.own ?? ''}>
          <ul>
            {recordings.map((one) => (
              <li key={one.id}>
                <Description recording={one} />
                <div className={styles.actions}>
                  {RECORDING_STATES[one.state]?.hasFile && (
                    <Button
                      small
                      busy={downloadingId === one.id}
                      busyLabel="Скачивается…"
                      disabled={downloadingId !== null && downloadingId !== one.id}
                      onClick={() => void recording.download(one)}
                    >
                      Скачать
                    </Button>
                  )}
                  <Button
                    small
                    look="danger"
                    disabled={isBusy || one.state === 'deleting'}
                    onClick={() => {
                      // The list closes before the question opens, so the two don't overlap.
                      setOpen(false);
                      setDeleted(one);
                    }}
                  >
                    Удалить
                  </Button>
                </div>
              </li>
            ))}
          </ul>
        </PopoverContent>
      </Popover>
      <ConfirmDialog
        open={deleted !== null}
        title="Удалить запись?"
        confirmLabel="Удалить запись"
        danger
        // Not awaited: the question covers the buttons for muting and leaving.
        onConfirm={() => void (deleted && recording.delete(deleted))}
        onClose={() => setDeleted(null)}
      >
        Доступ закроется сразу. Если запись идёт, сервер остановит её и удалит файл.
      </ConfirmDialog>
    </>
  );
}

/**
 * Uses Russian formatting in the time zone of the user's device.
 */
const momentOf = (time: string) => new Date(time).toLocaleString('ru-RU');

function Description({ recording }: { recording: MeetingRecording }) {
  const { mode, state, createdAt, expiresAt, captureMayContinue, failure } = recording;
  // Undefined for a state that the table doesn't know; the dash and label are then left out, and
  // the dates still show.
  const label = RECORDING_STATES[state]?.label;
  return (
    <div className={styles.description}>
      <b>{meetingRecordingModeLabel(mode)}</b>
      <span>
        {momentOf(createdAt)}
        {label && (
          <>
            {' — '}
            <span data-state={state}>{label}</span>
          </>
        )}
      </span>
      {captureMayContinue && <span>{CAPTURE_MAY_CONTINUE}</span>}
      <span>{`Удаление: ${momentOf(expiresAt)}`}</span>
      {failure && <span>{failure}</span>}
    </div>
  );
}

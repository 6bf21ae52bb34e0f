/*
 * Asks a participant whether the meeting may be recorded and passes the response to
 * `recording.answer`. The dialog holds no state of its own: `isAskedForConsent` decides from the
 * recording's store whether it is open, so a click closes it only by way of a change in that
 * store. An error in the store is shown above the buttons, and both can be pressed again while the
 * question stands.
 */
import { useRef } from 'react';
import { useStore } from 'zustand';
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogTitle,
} from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import styles from './consent-dialog.module.css';
import { isAskedForConsent, type MeetingRecordings } from './meeting-recordings';
import { meetingRecordingModeLabel } from './recordings';

/** Asks those who are in the meeting. Only their response closes it. */
export function ConsentDialog({ recording }: { recording: MeetingRecordings }) {
  const { current, error } = useStore(recording.state);
  const isOpen = useStore(recording.state, isAskedForConsent);
  const popup = useRef<HTMLDivElement>(null);
  // Without a current recording the dialog still renders, so the text needs some mode; `audio` is
  // the shorter wording, without the mention of video.
  const mode = current?.mode ?? 'audio';
  return (
    <AlertDialog open={isOpen}>
      {/* It opens by itself: a key pressed while writing in the chat must not press one of its buttons. */}
      <AlertDialogContent ref={popup} initialFocus={popup} className={styles.dialog ?? ''}>
        <AlertDialogTitle className={styles.title}>Разрешить запись встречи?</AlertDialogTitle>
        <AlertDialogDescription className={styles.description}>
          {`Режим: ${meetingRecordingModeLabel(mode)}. Записываются опубликованные голоса${mode === 'video' ? ' и видео' : ''}. Файл хранится в Nadri 7 дней. Доступ есть только у организатора. Запись начнётся после согласия всех. Отказ отменит запись.`}
        </AlertDialogDescription>
        {error && <Notice tone="error" title={error} />}
        <AlertDialogFooter>
          <Button look="quiet" onClick={() => recording.answer(false)}>
            Не разрешать
          </Button>
          <Button look="primary" onClick={() => recording.answer(true)}>
            Разрешить запись
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

/*
 * Tells the user that the meeting can not be entered and offers a way on. The room's ended flag
 * decides between a finished meeting and an unavailable link.
 */
import { PhoneOff } from 'lucide-react';
import { Button } from '../../ui/button';
import { DiagnosticsDownload } from './diagnostics-download';
import { useMeetingRoom, useRoomState } from './room-context';
import styles from './screens.module.css';

export function FinishedScreen() {
  // The token decides on the way out: with one, the room can start a new meeting; without one, a
  // plain link leads to the root page.
  const room = useMeetingRoom();
  const ended = useRoomState((state) => state.ended);
  return (
    <div className={styles.start}>
      <span className={styles.orb} data-calm="">
        <PhoneOff size={26} aria-hidden="true" />
      </span>
      <h2>{ended ? 'Встреча завершена' : 'Встреча недоступна'}</h2>
      <p className={styles.hint}>
        {ended
          ? 'Войти по этой ссылке больше нельзя.'
          : 'Проверьте ссылку или попросите организатора прислать новую.'}
      </p>
      {room.client.getToken() ? (
        <Button look="primary" className={styles.main} onClick={() => room.startNewMeeting()}>
          Создать новую встречу
        </Button>
      ) : (
        <a href="/">К другим встречам</a>
      )}
      <DiagnosticsDownload />
    </div>
  );
}

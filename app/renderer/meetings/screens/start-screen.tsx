/*
 * Offers two ways into a meeting: creating one, shown only while the client has a token, and
 * opening one by its link, shown to everyone. Both are carried out by the room; the screen itself
 * holds just the typed link.
 */
import { Video } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../ui/button';
import { Field } from '../../ui/field';
import { meetingUrl } from '../meeting-room';
import { DiagnosticsDownload } from './diagnostics-download';
import { useMeetingRoom, useRoomState } from './room-context';
import styles from './screens.module.css';

/**
 * The token is read while drawing and not subscribed to, so a changed token shows at the next
 * redraw.
 */
export function StartScreen() {
  const room = useMeetingRoom();
  // Shown on the create button only; the link form doesn't depend on it.
  const busy = useRoomState((state) => state.busy);
  const [text, setText] = useState('');
  return (
    <div className={styles.start}>
      <span className={styles.orb}>
        <Video size={26} aria-hidden="true" />
      </span>
      <h2>Собраться в Nadri</h2>
      {room.client.getToken() && (
        <>
          <p className={styles.hint}>
            Создайте встречу и пригласите людей по ссылке. Гостям не нужен аккаунт.
          </p>
          <Button look="primary" busy={busy} className={styles.main} onClick={room.createMeeting}>
            Создать встречу
          </Button>
        </>
      )}
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // The text goes on as typed; judging whether it leads to a meeting is left to the room.
          room.openMeetingLink(text);
        }}
      >
        <Field
          label="Открыть встречу по ссылке"
          type="url"
          required
          placeholder={meetingUrl('…')}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit">Открыть встречу</Button>
      </form>
      <p className={styles.note}>Встреча открыта 4 часа. Организатор может завершить её раньше.</p>
      <DiagnosticsDownload />
    </div>
  );
}

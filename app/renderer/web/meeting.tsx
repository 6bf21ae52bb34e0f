/*
 * Runs the meeting page for guests. The room gets its link from the last part of the address, so
 * '/x/abc' gives 'abc', and a client whose callback returns null, as there is no account. The view
 * is handed to React before the room starts, and both work on the same room object.
 */
import { createRoot } from 'react-dom/client';
import { platformAdapter } from '#platform';
import { MeetingRoom } from '../meetings/meeting-room';
import { MeetingView } from '../meetings/meeting-view';
import { MeetingsClient } from '../meetings/meetings-client';
import { isTabLive } from '../shell/live-sessions/live-tab';
import { BrandMark } from '../ui/brand-mark';
import { refuseStrayClicks } from '../ui/stray-clicks';
import { holdPages } from './hold-pages';
import styles from './meeting.module.css';

holdPages();
refuseStrayClicks();

/** Guests have no account. */
const room = new MeetingRoom({
  client: new MeetingsClient(() => null),
  platform: platformAdapter,
  link: location.pathname.split('/').at(-1),
  isTalkingElsewhere: isTabLive,
});

createRoot(document.getElementById('root')!).render(
  <main className={styles.page}>
    <header>
      <BrandMark />
      Nadri
    </header>
    <div className={styles.card}>
      <MeetingView room={room} />
    </div>
  </main>,
);
room.start();

/*
 * Draws one of four screens for a meeting from the state of the room, which it hands down through
 * a context. The room's store decides between the screens, while a joined visit has a store of its
 * own for microphone, camera and screen sharing. Clicks call methods of the room, whose changes of
 * state come back through the hooks. When a change of screen or error leaves the focus nowhere, it
 * is moved into the new content.
 */
import { useEffect, useRef } from 'react';
import { useDeviceList } from '../audio/use-device-list';
import { AreaBoundary } from '../ui/area-boundary';
import { Button } from '../ui/button';
import { Notice } from '../ui/notice';
import type { MeetingRoom } from './meeting-room';
import type { MeetingVisit } from './meeting-visit';
import { MeetingRecordingPanel } from './recording/meeting-recording-panel';
import { DetailsDialog } from './screens/details-dialog';
import { FinishedScreen } from './screens/finished-screen';
import { JoinScreen } from './screens/join-screen';
import { MeetingScreen } from './screens/meeting-screen';
import { MeetingRoomContext, useMeetingRoom, useRoomState, useVisitState } from './screens/room-context';
import styles from './screens/screens.module.css';
import { StartScreen } from './screens/start-screen';

/** A meeting from its creation to its end, for accounts and guests. */
export function MeetingView({ room }: { room: MeetingRoom }) {
  return (
    <MeetingRoomContext value={room}>
      <AreaBoundary>
        <Screen />
        <DetailsDialog />
      </AreaBoundary>
    </MeetingRoomContext>
  );
}

function Screen() {
  const room = useMeetingRoom();
  const link = useRoomState((state) => state.link);
  const visit = useRoomState((state) => state.visit);
  const isHost = useRoomState((state) => state.isHost);
  const isOver = useRoomState(({ ended, unavailable }) => ended || unavailable);
  const statusText = useRoomState((state) => state.statusText);
  const errorText = useRoomState((state) => state.errorText);
  // The order matters: a meeting that has ended keeps its link but loses its visit, so it gets
  // past the first two checks and shows "finished" rather than "start" or "join".
  const screen = !link ? 'start' : visit ? 'meeting' : isOver ? 'finished' : 'join';
  const region = useRef<HTMLElement>(null);
  // Keeps the list of devices up to date: unplugged headphones are replaced by the system's device.
  useDeviceList();

  // biome-ignore lint/correctness/useExhaustiveDependencies: the focused element may have disappeared with these
  useEffect(() => {
    // The body is active when nothing else has the focus, as after the focused element was
    // removed. Otherwise the user keeps their place, even if an error appears while they type.
    if (document.activeElement !== document.body) return;
    // A toolbar that is focused before it has numbered its buttons can't be reached with Tab again.
    const timer = setTimeout(() => {
      // Somebody who is removed while writing in the chat must not join again with their next key.
      const isPutOut = screen === 'join' && room.state.getState().hasLeft;
      // Read when the timer fires, so it is the latest state. The section itself does nothing on
      // Enter or Space.
      if (isPutOut) region.current!.focus({ preventScroll: true });
      else focusFirstControl(region.current!);
    });
    // A further change or unmounting cancels the pending move, which would otherwise use an
    // outdated screen or a region that is gone.
    return () => clearTimeout(timer);
  }, [screen, errorText]);

  // The key gives the recording panel a fresh start whenever the link or the visit's token
  // changes, so nothing it holds passes from one visit to the next. The status paragraph stays
  // mounted even while empty, because screen readers announce changes to a live region they
  // already know.
  return (
    <section
      ref={region}
      className={styles.region}
      aria-label="Встреча Nadri"
      tabIndex={-1}
      data-screen={screen}
    >
      {screen === 'start' && <StartScreen />}
      {screen === 'finished' && <FinishedScreen />}
      {screen === 'join' && <JoinScreen />}
      {visit && link && <MeetingScreen visit={visit} link={link} />}
      <div className={styles.line}>
        <AreaBoundary>
          <MeetingRecordingPanel
            key={`${link} ${visit?.leaveToken}`}
            link={link}
            isHost={isHost}
            client={room.client}
            leaveToken={visit?.leaveToken ?? null}
          />
        </AreaBoundary>
        {visit && <MediaState visit={visit} />}
      </div>
      <p role="status" className="visually-hidden">
        {statusText}
      </p>
      {errorText && <Notice tone="error" title={errorText} onClose={() => room.closeError()} />}
    </section>
  );
}

function focusFirstControl(region: HTMLElement): void {
  // A toolbar wins even if an input comes earlier in the page.
  const control =
    region.querySelector<HTMLElement>('[role="toolbar"] button') ??
    region.querySelector<HTMLElement>('input, button');
  // A focused field would open the keyboard of a phone.
  const isTouch = matchMedia('(pointer: coarse)').matches;
  // The region can take the focus because of its tabIndex of -1, so a screen without controls
  // works too.
  (isTouch || !control ? region : control).focus({ preventScroll: true });
}

function MediaState({ visit }: { visit: MeetingVisit }) {
  const room = useMeetingRoom();
  const microphone = useVisitState(visit, (state) => state.microphone);
  const cameraOn = useVisitState(visit, (state) => state.cameraOn);
  const screenShareOn = useVisitState(visit, (state) => state.screenShareOn);
  const screenShareAudioOn = useVisitState(visit, (state) => state.screenShareAudioOn);
  const audioBlocked = useVisitState(visit, (state) => state.audioBlocked);
  // Anything but "on" reads as switched off, including "unavailable". Conditions that don't hold
  // leave false in the list, which is filtered out before joining.
  const parts = [
    `Микрофон ${microphone === 'on' ? 'включён' : 'выключен'}.`,
    `Камера ${cameraOn ? 'включена' : 'выключена'}.`,
    screenShareOn &&
      (screenShareAudioOn ? 'Вы показываете экран со звуком.' : 'Вы показываете экран без звука системы.'),
    !room.canShareScreen && 'Показ экрана недоступен в этом браузере.',
  ];
  return (
    <>
      {audioBlocked && (
        <Button look="primary" small onClick={room.resumeAudio}>
          Включить звук
        </Button>
      )}
      <p className={styles.media}>{parts.filter(Boolean).join(' ')}</p>
    </>
  );
}

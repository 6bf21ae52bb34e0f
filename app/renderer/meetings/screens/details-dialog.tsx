/*
 * Draws the dialog over a meeting and the question asked before ending it for everybody. The
 * room's state names the open panel; the panels read the room and the visit through hooks and hand
 * actions back to the room, so closing or switching a panel is a change of that state. Ending
 * takes two steps: the info panel closes and opens the question, and the confirmed question calls
 * the room. The list of people brings its own heading, while the other panels take theirs from a
 * table.
 */
import { Copy, UserPlus } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { UserAvatar } from '../../ui/user-avatar';
import type { MeetingPerson } from '../meeting-people';
import { meetingUrl } from '../meeting-room';
import type { DetailsPanel } from '../meeting-room-state';
import type { MeetingVisit } from '../meeting-visit';
import { MeetingModeration } from '../moderation/meeting-moderation';
import styles from './details-dialog.module.css';
import { DiagnosticsDownload } from './diagnostics-download';
import { MeetingDevices } from './meeting-devices';
import { useMeetingRoom, useRoomState, useVisitState } from './room-context';
import { ScreenSourcePicker } from './screen-source-picker';

/**
 * The people panel is excluded because its title contains the current number of participants. The
 * key type makes the compiler ask for both texts as soon as another panel is added.
 */
const TEXTS: Record<Exclude<DetailsPanel, 'people'>, [title: string, description: string]> = {
  screen: ['Показать экран', 'Остальные увидят выбранный источник. Показ можно остановить в любой момент.'],
  audio: [
    'Устройства звука',
    'Меняйте устройства, оставаясь во встрече. Выключенный микрофон останется выключенным.',
  ],
  invite: ['Пригласить на встречу', 'По ссылке можно войти без аккаунта Nadri.'],
  info: ['Сведения о встрече', 'Встреча Nadri открыта по приглашению.'],
};

export function DetailsDialog() {
  const room = useMeetingRoom();
  const panel = useRoomState((state) => state.panel);
  const visit = useRoomState((state) => state.visit);
  // Kept here and not in Info, since the question has to outlive the panel that opens it: Info
  // goes away once the panel is null.
  const [isEnding, setEnding] = useState(false);
  return (
    <>
      <Dialog open={panel !== null} onOpenChange={() => room.showPanel(null)}>
        <DialogContent className={styles.dialog ?? ''} forceOverlay>
          {panel === 'people' && visit && <People visit={visit} />}
          {panel && panel !== 'people' && (
            <>
              <DialogHeader title={TEXTS[panel][0]}>{TEXTS[panel][1]}</DialogHeader>
              {panel === 'screen' && <Sources />}
              {panel === 'audio' && <MeetingDevices />}
              {panel === 'invite' && <Invite />}
              {panel === 'info' && (
                <Info
                  onEnd={() => {
                    // The details give way to the question, so that the two dialogs are not open
                    // on top of each other.
                    room.showPanel(null);
                    setEnding(true);
                  }}
                />
              )}
            </>
          )}
        </DialogContent>
      </Dialog>
      <ConfirmDialog
        open={isEnding}
        title="Завершить встречу для всех?"
        confirmLabel="Завершить для всех"
        danger
        // Not awaited: the question covers the buttons for muting and leaving.
        onConfirm={() => void room.endMeetingForAll()}
        onClose={() => setEnding(false)}
      >
        Все участники будут отключены. По этой ссылке больше нельзя будет войти.
      </ConfirmDialog>
    </>
  );
}

function Sources() {
  const room = useMeetingRoom();
  const sources = useRoomState((state) => state.screenSources);
  const busy = useRoomState((state) => state.busy);
  return (
    <ScreenSourcePicker
      sources={sources}
      hasSystemAudio={room.hasSystemAudio}
      disabled={busy}
      onSelect={(sourceId, systemAudio) => room.shareSource(sourceId, systemAudio)}
    />
  );
}

/**
 * Offers the link in two ways: focusing the field selects all of it for copying by hand, and the
 * button leaves the copying to the room. While there is no link the field is empty.
 */
function Invite() {
  const room = useMeetingRoom();
  const link = useRoomState((state) => state.link);
  // Compares the exact wording, so this text has to change together with the one that the room
  // sets. The confirmation disappears as soon as the room has another status.
  const isCopied = useRoomState(({ statusText }) => statusText === 'Ссылка скопирована');
  return (
    <div className={styles.content}>
      <Field
        label="Ссылка на встречу"
        hint="Отправьте её тем, кого хотите пригласить."
        readOnly
        value={link ? meetingUrl(link) : ''}
        onFocus={({ currentTarget }) => currentTarget.select()}
      />
      <div className={styles.copy}>
        <Button look="primary" onClick={room.copyMeetingLink}>
          <Copy size={16} aria-hidden="true" />
          Копировать ссылку
        </Button>
        <span role="status">{isCopied && 'Ссылка скопирована'}</span>
      </div>
    </div>
  );
}

/**
 * Does not end the meeting itself: onEnd only leads to the question. Inviting switches the same
 * dialog to another panel.
 */
function Info({ onEnd }: { onEnd: () => void }) {
  const room = useMeetingRoom();
  const expiresAt = useRoomState((state) => state.expiresAt);
  // A host with ended or unavailable set gets no button, because there is no open meeting left to
  // end.
  const mayEnd = useRoomState(({ isHost, ended, unavailable }) => isHost && !ended && !unavailable);
  return (
    <div className={styles.content}>
      {expiresAt && <b>{`Открыта до ${new Date(expiresAt).toLocaleString('ru-RU')}`}</b>}
      <Button onClick={() => room.showPanel('invite')}>
        <UserPlus size={16} aria-hidden="true" />
        Пригласить людей
      </Button>
      <DiagnosticsDownload />
      {mayEnd && (
        <>
          <p className={styles.hint}>Вы организатор. Обычный выход оставит встречу открытой для остальных.</p>
          <Button look="danger" onClick={onEnd}>
            Завершить встречу для всех
          </Button>
        </>
      )}
    </div>
  );
}

/**
 * Lists the participants and gives the host the moderation of everybody but themselves. People and
 * raised hands come from the visit, the rights and the link from the room.
 */
function People({ visit }: { visit: MeetingVisit }) {
  const { client } = useMeetingRoom();
  const people = useVisitState(visit, (state) => state.people);
  const raisedHands = useVisitState(visit, (state) => state.raisedHands);
  const isHost = useRoomState((state) => state.isHost);
  const link = useRoomState((state) => state.link);
  // Held by the list and not by the row, because the row disappears together with the removed
  // person. Nothing sets it back, so the notice stays until this panel is closed.
  const [hasRemoved, setHasRemoved] = useState(false);
  const list = useRef<HTMLUListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the focused button may have disappeared with its participant
  useEffect(() => {
    // When a focused element is removed, the browser leaves the focus on the body. The list then
    // takes it, which its tabIndex of -1 allows without making it a tab stop. Focus that is still
    // on some element is left alone.
    if (document.activeElement === document.body) list.current?.focus();
  }, [people]);
  return (
    <>
      <DialogHeader title={`Люди во встрече: ${people.length}`}>
        Микрофон и говорящий показаны рядом с именем.
      </DialogHeader>
      <ul ref={list} className={styles.people} tabIndex={-1}>
        {people.map((person) => (
          <li key={person.identity}>
            <UserAvatar userId={person.identity} label="" className={styles.avatar ?? ''} />
            <div>
              <b>
                {person.name}
                {person.isSelf && ' (Вы)'}
              </b>
              <p className={styles.hint}>{describe(person, raisedHands.has(person.identity))}</p>
              {isHost && link && !person.isSelf && (
                <MeetingModeration
                  link={link}
                  person={person}
                  client={client}
                  onRemoved={() => setHasRemoved(true)}
                />
              )}
            </div>
          </li>
        ))}
      </ul>
      {hasRemoved && <Notice tone="success" title="Участник удалён. Его текущий доступ отозван." />}
    </>
  );
}

/**
 * Puts the state of a person into short sentences. Being muted wins over speaking, and parts that
 * do not apply are false or null and are filtered out. A raised hand, an open microphone with
 * speech, no camera and no screen give "Просит слово. Говорит. Камера выключена."
 */
function describe({ isMuted, isSpeaking, camera, screen }: MeetingPerson, handRaised: boolean): string {
  const microphone = isMuted ? 'Микрофон выключен' : isSpeaking ? 'Говорит' : 'Микрофон включён';
  return [
    handRaised && 'Просит слово.',
    `${microphone}.`,
    `Камера ${camera ? 'включена' : 'выключена'}.`,
    screen && 'Показывает экран.',
  ]
    .filter(Boolean)
    .join(' ');
}

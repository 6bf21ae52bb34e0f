/*
 * Draws the stage of one voice channel from three inputs: the channel, its participants and
 * members, and the shared voice and stage state read through selector hooks. Streams from the
 * voice state count only while the user is in this channel; they are put in a fixed order, paired
 * with an owner description and drawn as cards. Screens being shared that have no stream here yet
 * are offered in a separate list. Buttons only call methods of the stage object, and the result
 * comes back through the state the hooks read.
 */
import type { CommunityChannel, CommunityMember } from '@nadri/api-client';
import { LayoutGrid, MonitorUp, ScreenShare, Video, VideoOff } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { DeviceErrorAlert } from '../../audio/device-error-alert';
import { useSignedIn } from '../../core/account-context';
import { usePageActions } from '../../core/page-actions';
import type { VoiceParticipant } from '../../core/realtime-events';
import { absoluteApiUrl } from '../../core/service-url';
import { Button } from '../../ui/button';
import { EmptyState } from '../../ui/empty-state';
import { useLayer } from '../../ui/layers';
import { Notice } from '../../ui/notice';
import { Tag } from '../../ui/tag';
import { UserAvatar } from '../../ui/user-avatar';
import { isInChannel, type VideoStream } from '../voice-channel';
import { ShareDialogs } from './share-dialogs';
import { useStage, useStageState, useVoiceState } from './stage-context';
import { CARD_ID, StreamCard, type StreamOwner } from './stream-card';
import styles from './voice-stage.module.css';

/**
 * Participants are the people in the channel now; members fill in a name or picture when a
 * stream's owner is not among the participants.
 */
interface VoiceStageProps {
  channel: CommunityChannel;
  /** Who is in the channel. */
  participants: readonly VoiceParticipant[];
  members: readonly CommunityMember[];
}

/**
 * One shared array, so that the selector returns the same reference on every render outside the
 * channel. A literal in the selector would be a new value each time, and the sorted list would be
 * computed again.
 */
const NO_STREAMS: readonly VideoStream[] = [];

/** Cards never change places with each other: a video that moves in the page begins again. */
function inStageOrder(streams: readonly VideoStream[]): VideoStream[] {
  // Screens come before cameras and user ids break ties, so neither arrival order nor pinning
  // moves a card. With cameras of a and b and a screen of b, the order is b's screen, a's camera,
  // b's camera.
  const rank = ({ source }: VideoStream) => (source === 'screen' ? 0 : 1);
  // The copy is needed because sort works in place and the array belongs to the voice state.
  return [...streams].sort(
    (one, other) => rank(one) - rank(other) || one.userId.localeCompare(other.userId, 'ru'),
  );
}

/** The cameras and shared screens of a voice channel. */
export function VoiceStage({ channel, participants, members }: VoiceStageProps) {
  const stage = useStage();
  const { user } = useSignedIn();
  const isIn = useVoiceState((state) => isInChannel(state, channel.id));
  // The voice state may concern another channel, so its flags count here only together with isIn.
  // The hook stands left of && on purpose: the other way round it would be skipped when isIn is
  // false, and the order of hooks would change between renders.
  const isReconnecting = useVoiceState(({ status }) => status === 'reconnecting') && isIn;
  const isSharing = useVoiceState(({ screenShareEnabled }) => screenShareEnabled) && isIn;
  const warning = useVoiceState(({ screenShareInfo }) => screenShareInfo?.warning);
  // Outside the channel the list is empty, so every other participant who shares a screen ends up
  // in the watchable list below.
  const streams = useVoiceState(({ videoStreams }) => (isIn ? videoStreams : NO_STREAMS));
  const pinnedId = useStageState((state) => state.pinnedId);
  const error = useStageState((state) => state.error);
  const cameraError = useStageState((state) => state.cameraError);
  // While the source step of the sharing dialog is open, the general error notice is held back.
  const isChoosing = useStageState(({ shareStep }) => shareStep?.kind === 'source');
  const { openSettings } = usePageActions();
  const ordered = useMemo(() => inStageOrder(streams), [streams]);
  const owners = useStreamOwners(participants, members);
  const fullScreenId = useFullScreenCard();
  // Other people's screens for which no screen stream is present yet. A camera stream of the same
  // person doesn't remove them from this list, and the user's own share is never offered.
  const watchable = participants.filter(
    ({ userId, screenShareActive }) =>
      screenShareActive &&
      userId !== user.id &&
      !streams.some((stream) => stream.source === 'screen' && stream.userId === userId),
  );
  const region = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the focused button may have disappeared with these
  useEffect(() => {
    // When a focused button is removed, the browser moves focus to the body and keyboard users
    // lose their place. Focus is taken only in that case, so a control in use elsewhere is not
    // interrupted. The section can receive it because of its tabIndex of -1.
    if (document.activeElement === document.body) region.current?.focus();
  }, [pinnedId, streams.length]);
  // True also for someone who is not in the channel but could watch a share, so the "nobody
  // shares" panel stays hidden for them.
  const isLive = isSharing || streams.length > 0 || watchable.length > 0;

  // The status tag takes the first case that holds: reconnecting, live, connected, view only. A
  // user who shares but has no stream yet gets the preview notice instead of the empty grid. The
  // data-pinned attribute is left out altogether when nothing is pinned, because undefined removes
  // it.
  return (
    <section ref={region} tabIndex={-1} className={styles.stage} aria-label="Эфир голосового канала">
      <div className={styles.bar}>
        <output>
          {isReconnecting ? (
            <Tag>Переподключение</Tag>
          ) : isLive ? (
            <Tag tone="success">{isSharing ? 'Вы демонстрируете экран' : 'В эфире'}</Tag>
          ) : isIn ? (
            <Tag tone="success">Подключено</Tag>
          ) : (
            <Tag>Только просмотр</Tag>
          )}
        </output>
        {pinnedId && (
          <Button small look="quiet" className={styles.unpin ?? ''} onClick={() => stage.pin(null)}>
            <LayoutGrid aria-hidden="true" />
            Общая сетка
          </Button>
        )}
        <StageControls channel={channel} isIn={isIn} />
      </div>
      {error && !isChoosing && <Notice tone="error" title={error} onClose={() => stage.closeError()} />}
      {cameraError && (
        <DeviceErrorAlert error={{ message: cameraError }} onCheckDevices={() => openSettings('sound')} />
      )}
      {isSharing && warning && <output className={styles.warning}>{warning}</output>}
      {watchable.length > 0 && <WatchableShares channel={channel} people={watchable} />}
      {!isLive && <NobodyShares channel={channel} isIn={isIn} />}
      {isSharing && streams.length === 0 && (
        <EmptyState icon={<MonitorUp />} title="Вы демонстрируете экран">
          Демонстрация активна. Предпросмотр появится, когда изображение будет готово.
        </EmptyState>
      )}
      {ordered.length > 0 && (
        <div className={styles.grid} data-pinned={pinnedId !== null || undefined}>
          {ordered.map((stream) => (
            <StreamCard
              key={stream.id}
              stream={stream}
              owner={owners(stream.userId)}
              channelName={channel.name}
              isFullScreen={fullScreenId === stream.id}
            />
          ))}
        </div>
      )}
      {fullScreenId && (
        <output className="visually-hidden">Для выхода из полноэкранного режима нажмите Escape</output>
      )}
      <ShareDialogs />
    </section>
  );
}

/**
 * Returns the stream id of the card that fills the screen, or null. The browser's fullscreen event
 * is the only thing that sets it, so leaving with Escape and leaving through close end in the same
 * state.
 */
function useFullScreenCard(): string | null {
  const [id, setId] = useState<string | null>(null);
  useEffect(() => {
    const follow = () => {
      const shown = document.fullscreenElement?.id ?? '';
      // Card elements carry the prefix followed by the stream id, so cutting the prefix off gives
      // the id to compare with stream.id. Any other fullscreen element, or none, gives null.
      setId(shown.startsWith(CARD_ID) ? shown.slice(CARD_ID.length) : null);
    };
    document.addEventListener('fullscreenchange', follow);
    return () => document.removeEventListener('fullscreenchange', follow);
  }, []);
  // Nothing else is drawn meanwhile, not even the window of a call that comes in.
  const close = () => void document.exitFullscreen().catch(() => {});
  // The layer is active only while a card is full screen. Its close swallows a rejected
  // exitFullscreen, which happens when the page has already left that mode.
  useLayer(id !== null, { modal: false, passing: true, close });
  return id;
}

/**
 * Returns a lookup rather than a list: each card asks for its owner by user id during rendering,
 * and the answer reflects the state of that render.
 */
function useStreamOwners(
  participants: readonly VoiceParticipant[],
  members: readonly CommunityMember[],
): (userId: string) => StreamOwner {
  const { user } = useSignedIn();
  const muted = useVoiceState((state) => state.muted);
  const deafened = useVoiceState((state) => state.deafened);
  const serverMuted = useVoiceState((state) => state.serverMuted);
  const isReconnecting = useVoiceState(({ status }) => status === 'reconnecting');
  return (userId) => {
    const participant = participants.find((one) => one.userId === userId);
    const member = members.find((one) => one.userId === userId);
    const isOwn = userId === user.id;
    // The user's own microphone is read from the local voice state, other people's from the
    // participant entry. Someone who is no longer a participant has no entry and so is shown
    // without a silence reason.
    const microphone = isOwn ? { muted, deafened, serverMuted } : participant;
    // An empty display name falls through to the next source because of ||, while pictures move on
    // only when null or undefined. Of several silence reasons the strongest wins: a moderator's
    // mute, then deafened, then muted.
    return {
      userId,
      name: participant?.displayName || member?.displayName || 'Участник',
      avatarUrl:
        absoluteApiUrl(participant?.avatarUrl ?? member?.communityAvatarUrl ?? member?.avatarUrl) ?? null,
      isReconnecting: participant?.reconnecting === true || (isOwn && isReconnecting),
      silence: microphone?.serverMuted
        ? 'Микрофон выключен модератором'
        : microphone?.deafened
          ? 'Микрофон выключен вместе со всем звуком'
          : microphone?.muted
            ? 'Микрофон выключен'
            : null,
    };
  };
}

interface ControlsProps {
  channel: CommunityChannel;
  isIn: boolean;
}

/** Why the user can't share their screen here, or null. */
function useScreenBlock({ channel: { effectivePermissions }, isIn }: ControlsProps): string | null {
  const { screenObstacle } = useStage();
  // The publishing flag is consulted only inside the channel; before joining, the channel's
  // permissions alone decide.
  const isAllowed = useVoiceState(({ canPublishScreenShare }) => canPublishScreenShare) || !isIn;
  const hasRights =
    effectivePermissions.includes('SHARE_SCREEN') && effectivePermissions.includes('CONNECT_VOICE');
  // An obstacle reported by the stage outranks missing permissions, so its text is the one shown.
  if (screenObstacle) return screenObstacle;
  return isAllowed && hasRights ? null : 'В этом канале у вас нет разрешения на демонстрацию экрана';
}

function StageControls({ channel, isIn }: ControlsProps) {
  const stage = useStage();
  const isCameraOn = useVoiceState(({ cameraEnabled }) => cameraEnabled) && isIn;
  const isSharing = useVoiceState(({ screenShareEnabled }) => screenShareEnabled) && isIn;
  const isCameraAllowed = useVoiceState(({ canPublishCamera }) => canPublishCamera);
  const isCameraBusy = useStageState((state) => state.isCameraBusy);
  const isScreenBusy = useStageState((state) => state.isScreenBusy);
  // Not being in the channel is tested first, so the publishing flag is used only for a user who
  // has joined. Both that flag and the STREAM_VIDEO permission are required.
  const cameraBlock = !isIn
    ? 'Сначала подключитесь к голосовому каналу'
    : isCameraAllowed && channel.effectivePermissions.includes('STREAM_VIDEO')
      ? null
      : 'Камера недоступна: у вас нет разрешения на её включение';
  const screenBlock = useScreenBlock({ channel, isIn });
  // A block prevents starting but not stopping: once the camera or share is on, its button stays
  // enabled even if the permission is withdrawn. The screen button also shows no busy state during
  // a share, so it can still be ended.
  return (
    <div className={styles.controls}>
      <Button
        small
        busy={isCameraBusy}
        disabled={!isCameraOn && cameraBlock !== null}
        title={isCameraOn ? undefined : (cameraBlock ?? undefined)}
        onClick={() => void stage.toggleCamera()}
      >
        {isCameraOn ? <VideoOff aria-hidden="true" /> : <Video aria-hidden="true" />}
        {isCameraOn ? 'Выключить камеру' : 'Включить камеру'}
      </Button>
      <Button
        small
        look={isSharing ? 'danger' : 'primary'}
        busy={isScreenBusy && !isSharing}
        busyLabel="Подождите…"
        disabled={!isSharing && screenBlock !== null}
        title={isSharing ? undefined : (screenBlock ?? undefined)}
        onClick={() => void stage.toggleScreenShare(channel.id)}
      >
        <ScreenShare aria-hidden="true" />
        {isSharing ? 'Завершить демонстрацию' : 'Начать демонстрацию'}
      </Button>
    </div>
  );
}

function NobodyShares({ channel, isIn }: ControlsProps) {
  const stage = useStage();
  const isBusy = useStageState((state) => state.isScreenBusy);
  const block = useScreenBlock({ channel, isIn });
  // A block explains why the button is disabled. Without one, a user outside the channel is told
  // that pressing it joins first; a user already inside gets no hint.
  const hint =
    block ??
    (isIn ? null : 'Сначала подключим вас к голосовому каналу, затем предложим выбрать экран или окно.');
  return (
    <EmptyState
      icon={<ScreenShare />}
      action={
        <>
          <Button
            look="primary"
            busy={isBusy}
            disabled={block !== null}
            onClick={() => void stage.toggleScreenShare(channel.id)}
          >
            Начать демонстрацию
          </Button>
          {hint && <p className={styles.hint}>{hint}</p>}
        </>
      }
    >
      Сейчас никто не демонстрирует свой экран. Станьте первым.
    </EmptyState>
  );
}

interface WatchableSharesProps {
  channel: CommunityChannel;
  people: readonly VoiceParticipant[];
}

function WatchableShares({ channel, people }: WatchableSharesProps) {
  const stage = useStage();
  // Either operation blocks watching. The button uses aria-disabled and a check in its handler
  // instead of disabled, so it keeps keyboard focus while the stage is busy.
  const isBusy = useStageState(({ isScreenBusy, isCameraBusy }) => isScreenBusy || isCameraBusy);
  return (
    <ul className={styles.watchable} aria-label="Доступные демонстрации">
      {people.map(({ userId, displayName, avatarUrl }) => (
        <li key={userId}>
          <UserAvatar userId={userId} avatarUrl={absoluteApiUrl(avatarUrl) ?? null} label="" size="sm" />
          <span>
            <bdi>{displayName}</bdi> демонстрирует экран
          </span>
          <Button
            small
            look="primary"
            aria-disabled={isBusy || undefined}
            onClick={() => !isBusy && void stage.watch(channel, userId)}
          >
            Смотреть
          </Button>
        </li>
      ))}
    </ul>
  );
}

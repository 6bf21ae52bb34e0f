/*
 * Draws one camera or screen stream as a card with its owner, states and controls. Choices such as
 * pinning go to the Stage and come back through its store, so all cards agree on what is selected.
 * Full screen is held by the browser instead and comes in as a prop. Speaking marks and video
 * tracks bypass rendering: effects work directly on the elements.
 */
import {
  Eye,
  EyeOff,
  Maximize,
  MicOff,
  Minimize,
  PictureInPicture2,
  Pin,
  PinOff,
  RefreshCw,
} from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { Tag } from '../../ui/tag';
import { Tooltip } from '../../ui/tooltip';
import { UserAvatar } from '../../ui/user-avatar';
import type { VideoStream } from '../voice-channel';
import { useStage, useStageState } from './stage-context';
import styles from './stream-card.module.css';

/**
 * Put before the stream id to form the element id of a card: 'oleg-screen' becomes
 * 'voice-stream-oleg-screen'.
 */
export const CARD_ID = 'voice-stream-';

export interface StreamOwner {
  readonly userId: string;
  readonly name: string;
  readonly avatarUrl: string | null;
  /**
   * Independent of silence: both icons can appear together.
   */
  readonly isReconnecting: boolean;
  /** Why nothing is heard of them, or null. */
  readonly silence: string | null;
}

interface StreamCardProps {
  stream: VideoStream;
  owner: StreamOwner;
  channelName: string;
  /**
   * Decides whether the button leaves or requests full screen; the card keeps no copy of its own.
   */
  isFullScreen: boolean;
}

export function StreamCard({ stream, owner, channelName, isFullScreen }: StreamCardProps) {
  const { id, source, local, userId } = stream;
  const stage = useStage();
  const { openProfile } = usePageActions();
  const card = useRef<HTMLElement>(null);
  // The selector yields a boolean, so pinning some other card does not by itself draw this one
  // again.
  const isPinned = useStageState(({ pinnedId }) => pinnedId === id);
  // A pin outranks the active stream. With pinnedId 'a' and activeId 'b', card 'b' is not active,
  // and a click on it sets 'b' again instead of clearing it.
  const isActive = useStageState(({ pinnedId, activeId }) => !pinnedId && activeId === id);
  const isPreviewShown = useStageState((state) => state.isPreviewShown);
  useSpeakingMark(card, userId);
  const isScreen = source === 'screen';
  const isOwnScreen = isScreen && local;
  // Applies to the user's own screen only. Hiding removes StreamVideo, whose cleanup detaches the
  // track from the element; it does not end the share.
  const isHidden = isOwnScreen && !isPreviewShown;
  const toggleFullScreen = () => {
    // The platform may refuse; then the card stays as it is.
    const change = isFullScreen ? document.exitFullscreen() : card.current?.requestFullscreen();
    // Without a mounted card there is no promise, hence the optional call.
    change?.catch(() => {});
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the pin does the same for keys
    <article
      ref={card}
      id={`${CARD_ID}${id}`}
      aria-label={`${isScreen ? 'Экран' : 'Камера'}: ${owner.name}`}
      className={styles.card}
      data-screen={isScreen || undefined}
      data-pinned={isPinned || undefined}
      data-active={isActive || undefined}
      data-hidden={isHidden || undefined}
      onClick={({ target }) => {
        // Clicks on the buttons bubble up to here, often from an icon inside them, which closest()
        // covers. Without the check, pinning would also switch the active stream. A click on the
        // active card returns to the common view.
        if (!(target as Element).closest('button')) stage.activate(isActive ? null : id);
      }}
    >
      {isHidden ? (
        <div className={styles.notice}>
          <EyeOff size={20} aria-hidden="true" />
          Предпросмотр скрыт. Демонстрация продолжается.
        </div>
      ) : (
        <StreamVideo stream={stream} />
      )}
      <footer>
        <button type="button" className={styles.owner} onClick={() => openProfile(userId, channelName)}>
          <UserAvatar userId={userId} avatarUrl={owner.avatarUrl} label="" size="sm" />
          <bdi>
            {owner.name}
            {local && ' (вы)'}
          </bdi>
        </button>
        {isScreen && <Tag>Экран</Tag>}
        <span className={styles.states}>
          {owner.isReconnecting && <RefreshCw role="img" aria-label="Переподключение" />}
          {owner.silence && <MicOff className={styles.silent} role="img" aria-label={owner.silence} />}
        </span>
      </footer>
      <div className={styles.actions}>
        {isOwnScreen && (
          <CardButton
            label={isPreviewShown ? 'Скрыть предпросмотр' : 'Показать предпросмотр'}
            icon={isPreviewShown ? <EyeOff /> : <Eye />}
            onClick={() => stage.togglePreview()}
          />
        )}
        {isScreen && !isHidden && stage.platform.capabilities.separateStreamViewer && (
          <CardButton
            label="Открыть трансляцию в отдельном окне"
            icon={<PictureInPicture2 />}
            onClick={() => void stage.viewers.open(stream, owner.name, channelName)}
          />
        )}
        <CardButton
          label={isPinned ? 'Открепить трансляцию' : 'Закрепить трансляцию'}
          icon={isPinned ? <PinOff /> : <Pin />}
          onClick={() => stage.pin(isPinned ? null : id)}
        />
        <CardButton
          label={isFullScreen ? 'Выйти из полноэкранного режима' : 'Открыть трансляцию на весь экран'}
          icon={isFullScreen ? <Minimize /> : <Maximize />}
          onClick={toggleFullScreen}
        />
      </div>
    </article>
  );
}

/** Marks the card itself, so that nothing is drawn again while people speak. */
function useSpeakingMark(card: RefObject<HTMLElement | null>, userId: string): void {
  const { levels } = useStage().voice;
  // True when any stream is pinned, not just this one, so no card carries the speaking mark while
  // a pin is set.
  const isPinned = useStageState(({ pinnedId }) => pinnedId !== null);
  useEffect(() => {
    const mark = () => {
      const isSpeaking = levels.getState().speakingUserIds.includes(userId);
      card.current?.toggleAttribute('data-speaking', isSpeaking && !isPinned);
    };
    // The subscription reports later changes only. This call sets the mark for people already
    // speaking and removes it when a pin has just been set.
    mark();
    return levels.subscribe(mark);
  }, [card, levels, userId, isPinned]);
}

interface CardButtonProps {
  label: string;
  icon: ReactNode;
  onClick: () => void;
}

/**
 * The button holds nothing but an icon, so the label serves both as the tooltip and as the
 * accessible name.
 */
function CardButton({ label, icon, onClick }: CardButtonProps) {
  return (
    <Tooltip text={label}>
      <Button look="icon" small aria-label={label} onClick={onClick}>
        {icon}
      </Button>
    </Tooltip>
  );
}

function StreamVideo({ stream: { id, track, source, local } }: { stream: VideoStream }) {
  const { telemetry } = useStage();
  const video = useRef<HTMLVideoElement>(null);
  // Depends on the fields rather than on the stream object: a new object with the same values
  // leaves the picture running, while a new track under the same id is attached afresh.
  useEffect(() => {
    const element = video.current;
    if (!element) return;
    track.attach(element);
    // A browser may refuse to play or interrupt the start; the rejection is swallowed so that it
    // doesn't surface as an unhandled one.
    element.play().catch(() => {});
    // Measures screens received from others; cameras and the user's own screen are left out.
    const isMeasured = source === 'screen' && !local;
    if (isMeasured) telemetry.observeRenderElement(id, element);
    return () => {
      // Uses the same id and the same decision as the setup of this run, so each observation that
      // was begun is also ended, even when the stream changes.
      if (isMeasured) telemetry.observeRenderElement(id, null);
      track.detach(element);
      element.srcObject = null;
    };
  }, [id, track, source, local, telemetry]);
  return (
    <video
      ref={video}
      autoPlay
      playsInline
      muted={local}
      data-mirrored={(local && source === 'camera') || undefined}
      aria-label={source === 'screen' ? 'Демонстрация экрана' : 'Видео камеры'}
    />
  );
}

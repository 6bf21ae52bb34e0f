/*
 * Renders the controls for the voice channel the user is in, and nothing when there is no
 * connection or it is being ended. Status, mute flags and permissions come from the voice state,
 * and the buttons only send requests through the stage, so a label changes when the state does and
 * not on the click itself. The reasons that forbid camera or screen are worked out first and
 * handed to PanelButton, which blocks the click and shows the reason as a hint.
 */
import { Gamepad2, HeadphoneOff, Headphones, Mic, MicOff, PhoneOff, ScreenShare, Video } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../ui/button';
import { Tooltip } from '../ui/tooltip';
import { useStage, useVoiceState } from './stage/stage-context';
import type { VoiceChannelState } from './voice-channel';
import styles from './voice-panel.module.css';

/**
 * A reconnect hides the microphone's mode, and only push-to-talk goes on to tell whether the user
 * is transmitting. Any status but 'reconnecting' reads as connected here, so the caller has to
 * deal with 'connecting' itself, as the panel does.
 */
function connectionText({
  status,
  microphoneActivationMode,
  transmitting,
}: Pick<VoiceChannelState, 'status' | 'microphoneActivationMode' | 'transmitting'>): string {
  if (status === 'reconnecting') return 'Переподключение';
  if (microphoneActivationMode !== 'push-to-talk') return 'Подключено';
  return transmitting ? 'Микрофон: передача' : 'Микрофон: ожидание нажатия';
}

interface VoicePanelProps {
  /** As it is called beside others of the same name; otherwise the panel shows the bare name. */
  channelName?: string | undefined;
  /** Called when the panel has disappeared together with the focused button. */
  onFocusLost: (channelId: string) => void;
}

/** The channel that the user is in, with the buttons for microphone, camera and screen. */
export function VoicePanel({ channelName, onFocusLost }: VoicePanelProps) {
  const stage = useStage();
  const state = useVoiceState((all) => all);
  // The service may take seconds to confirm the end.
  const connection = state.status === 'disconnecting' ? null : state.connection;
  const shownId = connection?.channelId;
  // Remembers the channel of the previous effect run, because shownId no longer names it once the
  // panel is gone.
  const formerId = useRef(shownId);
  // Has to stay above the early return: React needs the same hooks on every render, and this one
  // does its work just when the panel renders nothing.
  useEffect(() => {
    const { current: former } = formerId;
    formerId.current = shownId;
    // The browser falls back to document.body when a focused element is removed, so focus that has
    // moved elsewhere is left alone. Going from channel 'a' to none reports 'a'; going from 'a' to
    // 'b' reports nothing, as the panel stays.
    if (former && !shownId && document.activeElement === document.body) onFocusLost(former);
  }, [shownId, onFocusLost]);
  const { status, muted, deafened, serverMuted, isListener, cameraEnabled, screenShareEnabled } = state;
  if (!connection) return null;
  const { communityId, channelId: id, communityName } = connection;
  const waiting = status === 'connected' ? null : 'Дождитесь подключения к голосовому каналу';
  // The first reason that isn't null wins, so a missing permission is told only once connected.
  // The button ignores the reason while the camera is on, so it can still be switched off.
  const cameraBlock =
    waiting ?? (state.canPublishCamera ? null : 'Камера недоступна: у вас нет разрешения на её включение');
  // The stage's own obstacle goes before the connection, so it is shown even while the user is
  // still waiting.
  const screenBlock =
    stage.screenObstacle ??
    waiting ??
    (state.canPublishScreenShare ? null : 'Демонстрация недоступна: у вас нет разрешения на показ экрана');
  return (
    <section className={styles.panel} aria-label="Текущее голосовое подключение">
      <b>{channelName ?? connection.channelName}</b>
      <output data-waiting={status !== 'connected' || undefined}>
        <span>{communityName}</span>
        <span> · {status === 'connecting' ? 'Подключаемся...' : connectionText(state)}</span>
      </output>
      <div className={styles.buttons}>
        <PanelButton
          label={
            serverMuted ? 'Микрофон выключен модератором' : muted ? 'Включить микрофон' : 'Выключить микрофон'
          }
          // They are heard as soon as they may speak, unless they switch it off before.
          note={
            isListener && !muted && !serverMuted
              ? 'Вас не слышно, пока вам не разрешат говорить в этом канале'
              : null
          }
          icon={muted || deafened || serverMuted || isListener ? <MicOff /> : <Mic />}
          isOn={muted || serverMuted}
          isDisabled={deafened || serverMuted}
          onClick={() => stage.voice.setMuted(!muted)}
        />
        <PanelButton
          label={deafened ? 'Включить звук' : 'Выключить звук'}
          icon={deafened ? <HeadphoneOff /> : <Headphones />}
          isOn={deafened}
          onClick={() => stage.voice.setDeafened(!deafened)}
        />
        <PanelButton
          label={cameraEnabled ? 'Выключить камеру' : 'Включить камеру'}
          obstacle={cameraEnabled ? null : cameraBlock}
          icon={<Video />}
          isOn={cameraEnabled}
          onClick={() => {
            // Runs in both directions: switching the camera off also opens the stage on this
            // channel.
            stage.open({ communityId, id });
            void stage.toggleCamera();
          }}
        />
        <PanelButton
          label={screenShareEnabled ? 'Завершить демонстрацию экрана' : 'Начать демонстрацию экрана'}
          obstacle={screenShareEnabled ? null : screenBlock}
          icon={<ScreenShare />}
          isOn={screenShareEnabled}
          onClick={() => {
            stage.open({ communityId, id });
            void stage.toggleScreenShare(id);
          }}
        />
        {state.gameModeAllowed && (
          <PanelButton
            label="Игровой режим. Обрезка низких частот для повышения слышимости в играх."
            icon={<Gamepad2 />}
            isPressed={state.gameMode}
            onClick={() => stage.voice.setGameMode(!state.gameMode)}
          />
        )}
        <PanelButton
          label="Отключиться от канала"
          icon={<PhoneOff className={styles.end} />}
          // The state shows how it ends.
          onClick={() => void stage.voice.disconnect().catch(() => {})}
        />
      </div>
    </section>
  );
}

interface PanelButtonProps {
  label: string;
  icon: ReactNode;
  /**
   * Only marks the button for the styles through data-on; the label is expected to change with the
   * state.
   */
  isOn?: boolean;
  /**
   * For a button whose label stays the same, such as the game mode, where aria-pressed tells the
   * state.
   */
  isPressed?: boolean;
  /**
   * Blocks the click like an obstacle but adds no hint.
   */
  isDisabled?: boolean;
  /** Why the button can't be used now. */
  obstacle?: string | null;
  /** What else there is to know before it is used. */
  note?: string | null;
  onClick: () => void;
}

function PanelButton({
  label,
  icon,
  isOn,
  isPressed,
  isDisabled,
  obstacle,
  note,
  onClick,
}: PanelButtonProps) {
  // The button gets aria-disabled and not disabled, so it can still take focus and show its hint.
  // The click therefore has to be stopped in onClick.
  const isBlocked = isDisabled || !!obstacle;
  // An obstacle hides a note. With neither, the tooltip repeats the label and no description is
  // set.
  const hint = obstacle ?? note;
  return (
    <Tooltip text={hint ?? label}>
      <Button
        look="icon"
        aria-label={label}
        data-on={isOn || undefined}
        aria-pressed={isPressed}
        aria-disabled={isBlocked || undefined}
        aria-description={hint ?? undefined}
        onClick={() => !isBlocked && onClick()}
      >
        {icon}
      </Button>
    </Tooltip>
  );
}

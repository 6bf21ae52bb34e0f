/*
 * Shows the window of a call: the other person, the status, the audio settings while talking, and
 * the buttons that fit the status. The state comes from the controller's store through `useCall`,
 * which holds on to the last values once the store is idle. Clicks go back to the controller,
 * except for accepting and minimizing, which go to the parent through callbacks. The parent also
 * decides through `open` whether the window is there.
 */
import { Dialog as DialogParts } from '@base-ui/react/dialog';
import { Mic, MicOff, Minimize2, Phone, PhoneOff } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useAudioSettings } from '../audio/use-audio-settings';
import { absoluteApiUrl } from '../core/service-url';
import { AreaBoundary } from '../ui/area-boundary';
import { Button } from '../ui/button';
import { Dialog, DialogContent } from '../ui/dialog';
import { Tooltip } from '../ui/tooltip';
import { UserAvatar } from '../ui/user-avatar';
import { CallAudioSettings } from './call-audio-settings';
import styles from './call-dialog.module.css';
import { callStatusLabels, type DirectCallState, isTalking, isTerminal } from './call-state';
import { CallTimer } from './call-timer';
import type { DirectCallController } from './direct-call-controller';

interface CallDialogProps {
  controller: DirectCallController;
  /**
   * Accepting is disabled while this is true.
   */
  isSwitching: boolean;
  onAccept: () => void;
  /**
   * Why the call can't be accepted yet, shown as a hint; null if nothing stands in the way.
   */
  obstacle: string | null;
  question: ReactNode;
  open: boolean;
  onMinimize: () => void;
}

/** For this long after a change a second click is still meant for what was there before. */
const DOUBLE_CLICK_MS = 500;

/** False right after the value has changed. */
function useSettled(value: string): boolean {
  // The last value that stood for the whole delay. Comparing it during rendering gives false in
  // the very render that brings a new value. It starts as null, so a window just mounted isn't
  // settled either.
  const [settled, setSettled] = useState<string | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), DOUBLE_CLICK_MS);
    // A change within the delay cancels the timer, and the delay starts again for the new value.
    return () => clearTimeout(timer);
  }, [value]);
  return settled === value;
}

/**
 * `answering` gathers `isSwitching`, `onAccept` and `obstacle`, which are handed on to the
 * buttons.
 */
export function CallDialog({ controller, question, open, onMinimize, ...answering }: CallDialogProps) {
  const status = useCall(controller, (state) => state.status);
  const { allowGameMode } = useAudioSettings();
  // The statuses of talking share one key, so passing between them doesn't unsettle the window.
  // When an incoming call is accepted, the key goes from `true:incoming` to `true:talking`, and
  // the window is unsettled for 500 ms.
  const isSettled = useSettled(`${open}:${isTalking({ status }) ? 'talking' : status}`);
  // What has to be done before the call can be accepted may lie under this window.
  const isHeldUp = status === 'incoming' && answering.obstacle !== null;
  // An incoming call without an obstacle waits for an answer, and a finished one closes by itself,
  // so neither can be minimized.
  const isMinimizable = status === 'outgoing' || isTalking({ status }) || isHeldUp;
  const content = useRef<HTMLDivElement>(null);
  return (
    <Dialog
      open={open}
      onOpenChange={(_, { reason }) => {
        // Dismissing the window doesn't end the call. A press outside is ignored while the window
        // is unsettled, as it may be a second click; Escape works at once.
        if (isMinimizable && (isSettled || reason !== 'outside-press')) onMinimize();
      }}
    >
      <DialogContent
        ref={content}
        className={styles.box ?? ''}
        showCloseButton={false}
        forceOverlay
        // The window opens unexpectedly: a key meant for a message must neither accept nor decline.
        initialFocus={content}
      >
        <div className={styles.content} data-settled={isSettled} data-with-game-mode={allowGameMode}>
          {isMinimizable && (
            <span className={styles.minimize}>
              <Tooltip text="Свернуть">
                <Button look="icon" aria-label="Свернуть окно звонка" onClick={onMinimize}>
                  <Minimize2 size={18} aria-hidden="true" />
                </Button>
              </Tooltip>
            </span>
          )}
          <AreaBoundary>
            <Peer controller={controller} />
            {isTalking({ status }) && <CallAudioSettings controller={controller} />}
          </AreaBoundary>
          {isTerminal({ status }) && <p className={styles.hint}>Окно закроется автоматически</p>}
          {isHeldUp && <p className={styles.hint}>{answering.obstacle}</p>}
          <Actions controller={controller} {...answering} />
        </div>
        {question}
      </DialogContent>
    </Dialog>
  );
}

/**
 * A symbol can't be confused with what a selector returns, which may well be undefined or null.
 */
const NO_CALL = Symbol('no call');

/** Keeps the last values while the window fades out. */
function useCall<Value>({ state }: DirectCallController, selector: (call: DirectCallState) => Value): Value {
  const value = useStore(state, (call) => (call.status === 'idle' ? NO_CALL : selector(call)));
  // Read even when idle, so that there is a value to return before the first call.
  const [last, setLast] = useState(() => selector(state.getState()));
  if (value === NO_CALL) return last;
  // Setting state while rendering is fine here because the next pass finds both values equal.
  // Selectors must therefore return primitives or stable references: a new object each time would
  // render without end.
  if (value !== last) setLast(value);
  return value;
}

/**
 * Selects its fields one by one, which gives `useCall` values it can compare. While connected, the
 * timer takes the place of the status label and a message is shown in addition; otherwise a
 * message replaces the label.
 */
function Peer({ controller }: { controller: DirectCallController }) {
  const status = useCall(controller, (call) => call.status);
  const message = useCall(controller, (call) => call.message);
  const userId = useCall(controller, (call) => call.peerUserId);
  // `||` puts the fallback in place of an empty name too, where `??` would keep it.
  const name = useCall(controller, (call) => call.peerDisplayName) || 'Пользователь Nadri';
  const avatarUrl = useCall(controller, (call) => call.peerAvatarUrl);
  return (
    <div className={styles.peer} data-status={status}>
      <span className={styles.halo}>
        <UserAvatar
          userId={userId ?? ''}
          avatarUrl={absoluteApiUrl(avatarUrl ?? null)}
          label={name}
          className={styles.avatar ?? ''}
        />
      </span>
      <DialogParts.Title className={styles.name}>
        <bdi>{name}</bdi>
      </DialogParts.Title>
      {status === 'connected' ? (
        <>
          <span role="timer" className={styles.status}>
            <CallTimer controller={controller} />
          </span>
          <output className={styles.status}>{message}</output>
        </>
      ) : (
        <output className={styles.status}>{message ?? callStatusLabels[status]}</output>
      )}
    </div>
  );
}

/**
 * The mute state lives in a store of its own under `controller.talk`. The label names what a click
 * will do, not the present state, and `data-muted` is absent, not false, while the microphone is
 * on.
 */
export function MicrophoneButton({ controller }: { controller: DirectCallController }) {
  const muted = useStore(controller.talk.state, (state) => state.muted);
  return (
    <Button
      look="icon"
      className={styles.round ?? ''}
      data-muted={muted || undefined}
      aria-label={muted ? 'Включить микрофон' : 'Выключить микрофон'}
      onClick={() => controller.toggleMicrophone()}
    >
      {muted ? <MicOff aria-hidden="true" /> : <Mic aria-hidden="true" />}
    </Button>
  );
}

interface HangUpButtonProps {
  label: string;
  onClick: () => void;
}

/**
 * Serves for declining, cancelling and hanging up; label and effect come from where it is used.
 */
export function HangUpButton({ label, onClick }: HangUpButtonProps) {
  return (
    <Button look="icon" className={`${styles.round} ${styles.hangUp}`} aria-label={label} onClick={onClick}>
      <PhoneOff aria-hidden="true" />
    </Button>
  );
}

/**
 * The status picks the buttons. Declining calls `reject`, while cancelling and hanging up both
 * call `end`. Accepting requires that no switch is under way and that there is no obstacle.
 */
function Actions({
  controller,
  isSwitching,
  onAccept,
  obstacle,
}: Pick<CallDialogProps, 'controller' | 'isSwitching' | 'onAccept' | 'obstacle'>) {
  const status = useCall(controller, (state) => state.status);
  if (status === 'incoming') {
    return (
      <div className={styles.actions}>
        <HangUpButton label="Отклонить звонок" onClick={() => controller.reject()} />
        <Button
          look="icon"
          className={`${styles.round} ${styles.accept}`}
          aria-label="Принять звонок"
          disabled={isSwitching || obstacle !== null}
          onClick={onAccept}
        >
          <Phone aria-hidden="true" />
        </Button>
      </div>
    );
  }
  if (status === 'outgoing') {
    return (
      <div className={styles.actions}>
        <HangUpButton label="Отменить звонок" onClick={() => controller.end()} />
      </div>
    );
  }
  // A finished call has no buttons left, but the status stays visible until the window closes.
  if (!isTalking({ status })) return null;
  return (
    <div className={styles.actions}>
      <MicrophoneButton controller={controller} />
      <HangUpButton label="Завершить звонок" onClick={() => controller.end()} />
    </div>
  );
}

import { Dialog as DialogParts } from '@base-ui/react/dialog';
import { Mic, MicOff, Minimize2, Phone, PhoneOff } from 'lucide-react';
import { useStore } from 'zustand';
import { absoluteApiUrl } from '../core/service-url';
import { Button } from '../ui/button';
import { Dialog, DialogContent } from '../ui/dialog';
import { Tooltip } from '../ui/tooltip';
import { UserAvatar } from '../ui/user-avatar';
import { CallAudioSettings } from './call-audio-settings';
import styles from './call-dialog.module.css';
import { callStatusLabels, isTalking, isTerminal } from './call-state';
import { CallTimer } from './call-timer';
import type { DirectCallController } from './direct-call-controller';

interface CallDialogProps {
  controller: DirectCallController;
  isMinimized: boolean;
  onMinimize: () => void;
}

export function CallDialog({ controller, isMinimized, onMinimize }: CallDialogProps) {
  const status = useStore(controller.state, (state) => state.status);
  const isMinimizable = status === 'outgoing' || isTalking({ status });
  return (
    <Dialog open={status !== 'idle' && !isMinimized} onOpenChange={() => isMinimizable && onMinimize()}>
      <DialogContent className={styles.box ?? ''} showCloseButton={false} forceOverlay>
        {isMinimizable && (
          <span className={styles.minimize}>
            <Tooltip text="Свернуть">
              <Button look="icon" aria-label="Свернуть окно звонка" onClick={onMinimize}>
                <Minimize2 size={18} aria-hidden="true" />
              </Button>
            </Tooltip>
          </span>
        )}
        <Peer controller={controller} />
        {isTalking({ status }) && <CallAudioSettings controller={controller} />}
        {isTerminal({ status }) && <p className={styles.hint}>Окно закроется автоматически</p>}
        <Actions controller={controller} />
      </DialogContent>
    </Dialog>
  );
}

function Peer({ controller: { state }, controller }: { controller: DirectCallController }) {
  const status = useStore(state, (call) => call.status);
  const message = useStore(state, (call) => call.message);
  const userId = useStore(state, (call) => call.peerUserId);
  const name = useStore(state, (call) => call.peerDisplayName) || 'Пользователь Nadri';
  const avatarUrl = useStore(state, (call) => call.peerAvatarUrl);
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

export function MicrophoneButton({ controller }: { controller: DirectCallController }) {
  const muted = useStore(controller.state, (state) => state.muted);
  return (
    <Button
      look="icon"
      className={styles.round ?? ''}
      data-muted={muted || undefined}
      aria-label={muted ? 'Включить микрофон' : 'Выключить микрофон'}
      onClick={() => controller.toggleMute()}
    >
      {muted ? <MicOff aria-hidden="true" /> : <Mic aria-hidden="true" />}
    </Button>
  );
}

interface HangUpButtonProps {
  label: string;
  onClick: () => void;
}

export function HangUpButton({ label, onClick }: HangUpButtonProps) {
  return (
    <Button look="icon" className={`${styles.round} ${styles.hangUp}`} aria-label={label} onClick={onClick}>
      <PhoneOff aria-hidden="true" />
    </Button>
  );
}

function Actions({ controller }: { controller: DirectCallController }) {
  const status = useStore(controller.state, (state) => state.status);
  if (status === 'incoming') {
    return (
      <div className={styles.actions}>
        <HangUpButton label="Отклонить звонок" onClick={() => controller.reject()} />
        <Button
          look="icon"
          className={`${styles.round} ${styles.accept}`}
          aria-label="Принять звонок"
          onClick={() => void controller.accept()}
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
  if (!isTalking({ status })) return null;
  return (
    <div className={styles.actions}>
      <MicrophoneButton controller={controller} />
      <HangUpButton label="Завершить звонок" onClick={() => controller.end()} />
    </div>
  );
}

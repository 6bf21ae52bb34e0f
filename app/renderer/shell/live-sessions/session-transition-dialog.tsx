/*
 * Shows the coordinator's open question and passes the answer back through confirm or
 * cancelPending. It follows the coordinator's store, so it stays up while a confirmed switch runs
 * and disappears when the state returns to idle.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { CheckField } from '../../ui/check-field';
import { sessionTransitionTexts } from './session-transition';
import type { SessionTransitionCoordinator } from './session-transition-coordinator';

/** Asks before one live session replaces another. */
export function SessionTransitionDialog({ coordinator }: { coordinator: SessionTransitionCoordinator }) {
  const { phase, scenario, prompted } = useStore(coordinator.state);
  const [remember, setRemember] = useState(false);
  const [shownPhase, setShownPhase] = useState(phase);
  // The component keeps its state while it renders null, so a tick from the last question is
  // cleared here, during render, before the next one is seen.
  if (phase !== shownPhase) {
    setShownPhase(phase);
    if (phase === 'confirming') setRemember(false);
  }
  // Idle has no scenario, and a switch that began without a question runs without a dialog.
  if (!scenario || !prompted) return null;
  const isTransfer = scenario === 'transfer_voice_device';
  return (
    <ConfirmDialog
      open
      title={isTransfer ? 'Перенести голосовое подключение?' : 'Подтвердите переключение'}
      confirmLabel={isTransfer ? 'Перенести сюда' : 'Да'}
      cancelLabel={isTransfer ? 'Отмена' : 'Нет'}
      onConfirm={() => coordinator.confirm(remember && !isTransfer)}
      onClose={() => coordinator.cancelPending()}
    >
      <p>{sessionTransitionTexts[scenario]}</p>
      {!isTransfer && (
        <CheckField checked={remember} disabled={phase === 'running'} onChange={setRemember}>
          Не показывать снова
        </CheckField>
      )}
    </ConfirmDialog>
  );
}

import { useEffect, useState } from 'react';
import type { CloseDialogResult } from '../../../src/bridge/types';
import { userErrorMessage } from '../../core/user-error-message';
import type { PlatformAdapter } from '../../platform/platform';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Notice } from '../../ui/notice';

type ClosePlatform = Pick<
  PlatformAdapter,
  'onCloseRequested' | 'notifyCloseDialogReady' | 'respondToCloseRequest'
>;

interface CloseAppDialogProps {
  platform: ClosePlatform;
  /** The user is in a conversation, and stays in it when only the window goes. */
  isHeard: () => boolean;
}

/** Asks what the window's close button should do, until the user has chosen it in the settings. */
export function CloseAppDialog({ platform, isHeard }: CloseAppDialogProps) {
  const [open, setOpen] = useState(false);
  const [remember, setRemember] = useState(false);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    const unsubscribe = platform.onCloseRequested(() => {
      if (document.querySelector('[data-recovery-screen]')) {
        // The recovery set is being shown. Without a response the host would ignore the close button from now on.
        void platform.respondToCloseRequest({ action: 'cancel', remember: false });
        return;
      }
      setRemember(false);
      setError(null);
      setOpen(true);
    });
    platform.notifyCloseDialogReady();
    return unsubscribe;
  }, [platform]);

  const choose = async (action: CloseDialogResult['action']) => {
    try {
      const result = await platform.respondToCloseRequest({
        action,
        remember: action !== 'cancel' && remember,
      });
      if (result.ok) setOpen(false);
      else setError(result.error || 'Не удалось выполнить выбранное действие.');
    } catch (failure) {
      setError(userErrorMessage(failure));
    }
  };
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && void choose('cancel')}>
      {/* Elsewhere, input shows that the user goes on here after a failed sign-out. */}
      <DialogContent forceOverlay closeLabel="Отмена" onInput={(event) => event.stopPropagation()}>
        <DialogHeader title="Закрыть приложение?">
          Можно полностью закрыть Nadri или оставить приложение работать в системном трее.
          {open && isHeard() && ' В трее вы останетесь в разговоре: микрофон сам не выключится.'}
        </DialogHeader>
        <CheckField checked={remember} onChange={setRemember}>
          Запомнить мой выбор
        </CheckField>
        {error && (
          <Notice tone="error" title="Системный трей недоступен">
            {error}
          </Notice>
        )}
        <DialogFooter>
          <Button look="danger-solid" onClick={() => void choose('quit')}>
            Закрыть
          </Button>
          <Button onClick={() => void choose('minimize_to_tray')}>Свернуть в трей</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/*
 * Shows a freshly made recovery set, offers to copy or download it, and lets go of it only through
 * a second question. The outer dialog is open for as long as the state holds recoverySet; trying
 * to leave it sets saveConfirmOpen, and the answer there goes to confirmSaved(). The trust
 * checkbox opens a separate question about revoking this device. The three dialogs run on the same
 * trust state, including one busy flag and one actionError, so the set's own view hides the error
 * while another dialog is on top.
 */
import { Copy, Download } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../ui/button';
import { CheckField } from '../ui/check-field';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { ActionError } from './dialog-parts';
import { useBlockingDialog, useSecurity, useTrust } from './security';
import styles from './trust-dialogs.module.css';

/**
 * How long the object URL outlives the click. Revoking it in the same step could take the data
 * away before the browser has started to read it.
 */
const DOWNLOAD_LIFETIME_MS = 1000;

/**
 * Hands the set to the browser as a text file through a temporary link that is never added to the
 * page. RecoverySet passes this function to trust.saveRecoverySet, which supplies the set.
 */
function download(set: string): void {
  // The first line is the header that FILE_HEADER in recovery-method.tsx removes on the way back
  // in. For a set 'ABC' the file holds 'Nadri recovery v1', then 'ABC', each ending in a line
  // break.
  const address = URL.createObjectURL(new Blob([`Nadri recovery v1\n${set}\n`], { type: 'text/plain' }));
  const link = document.createElement('a');
  link.href = address;
  link.download = 'Nadri-recovery.txt';
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), DOWNLOAD_LIFETIME_MS);
}

/** Shows a new recovery set until the user has said that it is saved. */
export function RecoverySetDialog() {
  const { trust } = useSecurity();
  // The set itself is the open flag, so this dialog cannot be open without one. A request to close
  // does not clear it but calls askWhetherSaved(true), which leads to the question below.
  const isOpen = useTrust(({ recoverySet }) => !!recoverySet);
  useBlockingDialog(isOpen);
  return (
    <>
      <Dialog open={isOpen} onOpenChange={() => trust.askWhetherSaved(true)}>
        <DialogContent mobilePresentation="form" data-recovery-screen="">
          <RecoverySet />
        </DialogContent>
      </Dialog>
      <SaveConfirmDialog />
      <RevokeDialog />
    </>
  );
}

/**
 * Reads the set once, on mount, straight from the store and without a subscription. A later change
 * of recoverySet in the state therefore does not reach the text shown here, while the other values
 * stay live.
 */
function RecoverySet() {
  const { trust, platform } = useSecurity();
  // It stays readable while the dialog closes.
  const [recoverySet] = useState(() => trust.state.getState().recoverySet);
  const busy = useTrust((state) => state.busy);
  const statusNote = useTrust((state) => state.statusNote);
  const actionError = useTrust((state) => state.actionError);
  // The checkbox works in one direction. Unticking it only asks, so it stays ticked until the
  // state says that trust is gone; after that it is disabled and cannot be ticked again from here.
  const deviceTrusted = useTrust((state) => state.deviceTrusted);
  // The note about revoked trust needs this as well as a false deviceTrusted; an untrusted device
  // alone does not bring it up.
  const needsTrust = useTrust((state) => state.needsTrust);
  // While one of the two questions is open it shows actionError itself. Without this check the
  // same message would appear twice.
  const isElsewhere = useTrust(({ saveConfirmOpen, revokeOpen }) => saveConfirmOpen || revokeOpen);
  const { kind, standalone } = platform.capabilities;
  // Picks between the browser and the application wording. A web build that runs standalone counts
  // as an application: kind 'web' with standalone true gives false.
  const isTab = kind === 'web' && !standalone;
  return (
    <>
      <DialogHeader title="Сохраните набор восстановления">
        Он вернёт зашифрованную переписку и черновики, если вы потеряете все доверенные устройства. Пароль
        Nadri его не заменяет.
      </DialogHeader>
      <div className={styles.content}>
        <p className={styles.hint}>
          {isTab
            ? 'Доверие относится к текущему профилю браузера.'
            : 'Доверие относится к текущей установке приложения.'}{' '}
          Обновление и повторный вход сохраняют доверие, если ключи сохранены и доверие не отозвано.
        </p>
        <p className={styles.hint}>
          Nadri показывает этот набор один раз, но использовать его для восстановления можно повторно. Храните
          его отдельно от устройства и никому не передавайте.
        </p>
        <section aria-label="Набор восстановления" className={styles.set}>
          {recoverySet}
        </section>
        <div className={styles.row}>
          <Button small aria-disabled={busy} onClick={() => trust.copy(recoverySet, 'Набор скопирован.')}>
            <Copy size={15} aria-hidden="true" />
            Скопировать
          </Button>
          <Button small aria-disabled={busy} onClick={() => trust.saveRecoverySet(download)}>
            <Download size={15} aria-hidden="true" />
            Сохранить в файл
          </Button>
          <output className={styles.done}>{statusNote}</output>
        </div>
        {!isElsewhere && <ActionError>{actionError}</ActionError>}
        <CheckField
          checked={deviceTrusted}
          disabled={busy || !deviceTrusted}
          onChange={() => trust.askToRevoke(true)}
        >
          {isTab ? 'Доверять этому браузеру' : 'Доверять этому приложению'}
        </CheckField>
        {!deviceTrusted && needsTrust && (
          <p className={styles.hint}>Доверие отозвано. Новое подключение потребует подтверждения.</p>
        )}
      </div>
      <DialogFooter>
        <Button look="primary" onClick={() => trust.askWhetherSaved(true)}>
          Продолжить
        </Button>
      </DialogFooter>
    </>
  );
}

/**
 * The last step before the set is given up. Cancelling just resets saveConfirmOpen, and the set is
 * still there underneath because recoverySet has not been touched.
 */
function SaveConfirmDialog() {
  const { trust } = useSecurity();
  const isOpen = useTrust((state) => state.saveConfirmOpen);
  const busy = useTrust((state) => state.busy);
  const actionError = useTrust((state) => state.actionError);
  const close = () => trust.askWhetherSaved(false);
  return (
    <Dialog open={isOpen} onOpenChange={close}>
      <DialogContent showCloseButton={false} forceOverlay>
        <DialogHeader title="Вы сохранили набор?">
          После закрытия Nadri не сможет показать его повторно.
        </DialogHeader>
        <ActionError>{actionError}</ActionError>
        <DialogFooter>
          <Button look="quiet" disabled={busy} onClick={close}>
            Отмена
          </Button>
          <Button look="primary" busy={busy} onClick={() => trust.confirmSaved()}>
            Да, я сохранил
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Asks before this device gives up its own trust. It needs no device id, unlike the dialog of the
 * same name in security-settings.tsx, which revokes a device picked from the list. Cancelling
 * resets revokeOpen and leaves the checkbox ticked, since that follows deviceTrusted and not the
 * click.
 */
function RevokeDialog() {
  const { trust } = useSecurity();
  const isOpen = useTrust((state) => state.revokeOpen);
  const busy = useTrust((state) => state.busy);
  const actionError = useTrust((state) => state.actionError);
  const close = () => trust.askToRevoke(false);
  return (
    <Dialog open={isOpen} onOpenChange={close}>
      <DialogContent forceOverlay>
        <DialogHeader title="Отозвать доверие этому устройству?">
          Это устройство больше не сможет подтверждать новые подключения. Сохраните набор восстановления перед
          продолжением.
        </DialogHeader>
        <ActionError>{actionError}</ActionError>
        <DialogFooter>
          <Button look="quiet" onClick={close}>
            Отмена
          </Button>
          <Button look="danger-solid" busy={busy} onClick={() => trust.revokeThisDevice()}>
            Отозвать доверие
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/*
 * Takes a recovery secret from the user, typed or read from a file, and restores access once the
 * user has confirmed it. Both ways of entry end in trust.typeRecovery, and the form and the dialog
 * read the text back as recoveryInput, so neither keeps a copy of its own. The form's main button
 * opens the confirmation with askToRestore(true), and the dialog's button then calls restore().
 * The shared busy flag locks both steps while work runs.
 */
import { useRef, useState } from 'react';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { FileChooser } from '../ui/file-chooser';
import { ActionError, SecretField } from './dialog-parts';
import { useBlockingDialog, useSecurity, useTrust } from './security';
import styles from './trust-dialogs.module.css';

const MAX_FILE_BYTES = 4096;
/**
 * Matches the first line that download in recovery-set-dialog.tsx writes, so the two have to
 * change together. The \s* also takes the line break: 'Nadri recovery v1\nABC\n' ends up as 'ABC'
 * after the trim in load. Text without this header passes through with nothing but the trim.
 */
const FILE_HEADER = /^Nadri recovery v1\s*/;

/** Restores the history with a recovery set or an emergency code, typed or from a file. */
export function RecoveryMethod() {
  const { trust } = useSecurity();
  const input = useTrust((state) => state.recoveryInput);
  const busy = useTrust((state) => state.busy);
  // Keeps the restore button disabled while an outgoing request stands accepted. With no request
  // the comparison is against undefined and gives false.
  const isTransferring = useTrust(({ outgoingRequest }) => outgoingRequest?.status === 'accepted');
  const chooser = useRef<HTMLInputElement>(null);
  const [fileName, setFileName] = useState('');
  const [fileError, setFileError] = useState('');

  async function load(file: File) {
    // The size is tested before the text is read, so a large file is not loaded into memory. The
    // limit itself is excluded: 4095 bytes pass, 4096 are refused.
    if (file.size >= MAX_FILE_BYTES) {
      setFileError('Выберите текстовый файл набора восстановления размером до 4 КБ.');
      return;
    }
    try {
      // The input changes first and the name follows, so a read that fails leaves the earlier
      // input and file name in place and adds just the error.
      trust.typeRecovery((await file.text()).replace(FILE_HEADER, '').trim());
      setFileName(file.name);
      setFileError('');
    } catch {
      setFileError('Не удалось прочитать файл. Выберите его ещё раз.');
    }
  }

  return (
    <>
      <p className={styles.hint}>
        Набор можно использовать повторно. Восстановление по набору отзовёт доверие прежних установок и
        завершит остальные сессии аккаунта. Текущая сессия сохранится. Если доверенное устройство доступно,
        подтвердите подключение с него.
      </p>
      <SecretField
        label="Набор NADRI1 или один аварийный код NADRI2"
        value={input}
        onChange={(value) => trust.typeRecovery(value)}
      />
      <div>
        <span className={styles.label}>Или сохранённый файл</span>
        <div className={styles.row}>
          <Button small onClick={() => chooser.current?.click()}>
            Выбрать файл
          </Button>
          <span className={styles.fileName}>{fileName || 'Файл не выбран'}</span>
          <FileChooser ref={chooser} accept=".txt,text/plain" onChoose={([file]) => void load(file)} />
        </div>
      </div>
      <ActionError>{fileError}</ActionError>
      <Button
        look="primary"
        wide
        disabled={busy || !input || isTransferring}
        onClick={() => trust.askToRestore(true)}
      >
        Восстановить по набору
      </Button>
    </>
  );
}

/** A mistyped set is as likely as a lost connection. */
export const RESTORE_FAILED =
  'Не удалось завершить восстановление. Проверьте набор и подключение, затем повторите.';

export function RestoreConfirmDialog() {
  const { trust } = useSecurity();
  const isOpen = useTrust((state) => state.restoreConfirmOpen);
  const busy = useTrust((state) => state.busy);
  const input = useTrust((state) => state.recoveryInput);
  // Serves only as a flag here: whatever text it holds, the user sees RESTORE_FAILED.
  const actionError = useTrust((state) => state.actionError);
  useBlockingDialog(isOpen);
  // A request to close is ignored while busy, so the dialog stays up to show how the restore
  // ended.
  const close = () => !busy && trust.askToRestore(false);
  return (
    <Dialog open={isOpen} onOpenChange={close}>
      <DialogContent mobilePresentation="form" showCloseButton={!busy} forceOverlay>
        <DialogHeader title="Восстановить доступ по набору?">
          Доверие прежних установок будет отозвано, остальные сессии аккаунта завершатся. Текущая сессия
          сохранится. Их уже скачанная история сохранится. Для добавления устройства без отзыва остальных
          используйте подтверждение с доверенного устройства.
        </DialogHeader>
        <ActionError>{actionError && RESTORE_FAILED}</ActionError>
        <DialogFooter>
          <Button look="quiet" disabled={busy} onClick={close}>
            Отмена
          </Button>
          <Button
            look="primary"
            busy={busy}
            busyLabel="Восстанавливаем…"
            disabled={!input}
            onClick={() => trust.restore()}
          >
            Восстановить доступ
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

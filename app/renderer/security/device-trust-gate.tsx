/*
 * Shows what device trust wants from the user: a bar over the chats, with the dialogs mounted
 * beside it. The bar takes its content from shared state through `useTrust` selectors, and no
 * props are passed down. Its button calls `trust.open`, which sets `connectOpen`, and that same
 * flag hides the bar again.
 */
import { ShieldAlert } from 'lucide-react';
import { Button } from '../ui/button';
import { AccountResetDialog } from './account-reset-dialog';
import { ConnectDialog } from './connect-dialog';
import { IncomingRequestDialog, TransferCodeDialog } from './incoming-request-dialogs';
import { RestoreConfirmDialog } from './recovery-method';
import { RecoverySetDialog } from './recovery-set-dialog';
import { useSecurity, useTrust } from './security';
import styles from './trust-dialogs.module.css';

/**
 * Keyed by `openRestore`. The text for '' is falsy, so without an open restore the bar falls back
 * to `statusNote`.
 */
const RESTORE_NOTES = {
  '': '',
  'goes on': 'Связь прервалась. Восстановление по набору продолжится само, как только она появится.',
  ended: 'Восстановление по набору не завершено. Введите набор ещё раз.',
};

/** Asks for what this device's place in the account needs, over the chats and in dialogs. */
export const DeviceTrustGate = () => (
  <>
    <DeviceTrustBar />
    <ConnectDialog />
    <RestoreConfirmDialog />
    <AccountResetDialog />
    <IncomingRequestDialog />
    <TransferCodeDialog />
    <RecoverySetDialog />
  </>
);

/** For screens that show no chat, too. */
export function DeviceTrustBar() {
  const { trust } = useSecurity();
  // Closing the dialog without connecting brings the bar back, because `needsTrust` is still set.
  const needsConfirmation = useTrust(({ needsTrust, connectOpen }) => needsTrust && !connectOpen);
  const resetElsewhere = useTrust((state) => state.resetElsewhere);
  // A restore note wins over `statusNote`, and a recovery set on the screen silences both.
  const note = useTrust(({ openRestore, statusNote, recoverySet }) =>
    recoverySet ? '' : RESTORE_NOTES[openRestore] || statusNote,
  );
  return (
    <>
      {note && (
        <div className={styles.bar}>
          <output>{note}</output>
        </div>
      )}
      {needsConfirmation && (
        <div className={styles.bar}>
          <ShieldAlert size={18} aria-hidden="true" />
          <span>
            {resetElsewhere
              ? 'Аккаунт перешёл на новые ключи на другом устройстве. Сохранённые здесь чаты не удалены.'
              : 'Подтвердите устройство для доступа к переписке.'}
          </span>
          <Button look="primary" small onClick={trust.open}>
            {resetElsewhere ? 'Подробнее' : 'Подтвердить'}
          </Button>
        </div>
      )}
    </>
  );
}

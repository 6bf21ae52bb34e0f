/*
 * Leads the user of a trusted device through letting in another one: first the question whether to
 * connect it, then the code with which it takes the history. Both dialogs read the same trust
 * state, and isHandingOver decides between them, so they are never open together and the second
 * can take over in the update that closes the first. What the user does goes back through the
 * methods of trust.
 */
import { useRef } from 'react';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { Field } from '../ui/field';
import { Spinner } from '../ui/spinner';
import { ActionError, ComparedCode, StatusLine, useLastShown } from './dialog-parts';
import { useBlockingDialog, useSecurity, useTrust } from './security';
import styles from './trust-dialogs.module.css';
import type { DeviceTrustState } from './trust-state';

/**
 * Covers the time before the code exists as well as the time it is shown, so no gap opens between
 * the two in which the question could return.
 */
const isHandingOver = ({ transferPreparing, transferCode }: DeviceTrustState) =>
  transferPreparing || !!transferCode;

/** On a trusted device: another one wants to be let in. It waits while the user types a code into the one before. */
export function IncomingRequestDialog() {
  const { trust } = useSecurity();
  const isOpen = useTrust((state) => !!state.incomingRequest && !isHandingOver(state));
  // Without the kept state, a request that is cleared would turn the QR wording into the wording
  // for a typed code while the dialog is still closing.
  const { incomingViaQr, enteredRequestCode, codeMismatch, busy, actionError } = useLastShown(
    isOpen,
    useTrust((state) => state),
  );
  useBlockingDialog(isOpen);
  const popup = useRef<HTMLDivElement>(null);
  // Dismissing the dialog postpones the request; refusing it takes the button below. The method is
  // passed without its object, so it must work when called that way.
  return (
    <Dialog open={isOpen} onOpenChange={trust.postponeRequest}>
      {/* It opens by itself: a key pressed while writing in a chat must not press one of its buttons. */}
      <DialogContent
        ref={popup}
        initialFocus={incomingViaQr ? popup : undefined}
        mobilePresentation="form"
        forceOverlay
      >
        <DialogHeader
          title={incomingViaQr ? 'Подключить новое устройство?' : 'Шаг 1. Введите код из нового приложения'}
        >
          {incomingViaQr
            ? 'Подтвердите, только если вы сейчас подключаете устройство, которое отсканировало ваш QR. '
            : 'Для входа потребуется обменяться проверочными кодами между доверенным приложением и приложением, в которое вы входите. Шаг 1. Введите здесь код подключения из нового приложения. Шаг 2. Получите код передачи здесь и введите его в новом приложении. '}
          На новом устройстве откроются ваша переписка и черновики.
        </DialogHeader>
        <form
          className={`${styles.content} ${styles.codeField}`}
          onSubmit={(event) => {
            event.preventDefault();
            // The handler checks for itself, so a second submit while busy does nothing, whatever
            // the button lets through. A code of spaces counts as empty, and a request that came
            // by QR needs none.
            if (!busy && (incomingViaQr || enteredRequestCode.trim())) void trust.acceptRequest();
          }}
        >
          {!incomingViaQr && (
            <Field
              label="Код подключения с нового устройства"
              autoComplete="off"
              spellCheck={false}
              value={enteredRequestCode}
              error={
                codeMismatch
                  ? 'Код не совпал. Скопируйте весь код подключения с нового устройства и повторите.'
                  : null
              }
              onChange={(event) => trust.typeRequestCode(event.target.value)}
            />
          )}
          <ActionError>{actionError}</ActionError>
          <DialogFooter>
            <Button look="quiet" aria-disabled={busy} onClick={() => trust.declineRequest()}>
              Отклонить запрос
            </Button>
            <Button
              type="submit"
              look="primary"
              busy={busy}
              busyLabel="Подключаем…"
              disabled={!incomingViaQr && !enteredRequestCode.trim()}
            >
              Подключить
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}

/** On a trusted device: the code that lets the new one take the history. */
export function TransferCodeDialog() {
  const { trust } = useSecurity();
  // True from the preparation on, so the dialog opens without a code and changes its title and
  // text when transferCode arrives.
  const isOpen = useTrust(isHandingOver);
  const { transferCode, transferNote, busy, actionError } = useLastShown(
    isOpen,
    useTrust((state) => state),
  );
  useBlockingDialog(isOpen);
  // There is no field to type into here, so the popup itself takes the focus in both phases.
  const popup = useRef<HTMLDivElement>(null);
  // The spinner turns in both phases, since the appearance of the code is not the end: the other
  // device still has to fetch the history.
  return (
    <Dialog open={isOpen} onOpenChange={trust.closeTransferCode}>
      {/* It also comes back by itself. */}
      <DialogContent ref={popup} initialFocus={popup} mobilePresentation="form" forceOverlay>
        <DialogHeader
          title={transferCode ? 'Шаг 2. Введите код в новом приложении' : 'Готовим передачу истории'}
        >
          {transferCode
            ? 'Скопируйте показанный ниже код и введите его в приложении, которое подключаете, в поле «Код передачи с другого устройства».'
            : 'Оставьте Nadri открытым на обоих устройствах.'}
        </DialogHeader>
        <div className={styles.content}>
          {transferCode && (
            <ComparedCode
              label="Код передачи"
              code={transferCode}
              copyLabel="Скопировать код"
              isBusy={busy}
              onCopy={() => trust.copy(transferCode)}
            />
          )}
          <div className={styles.row}>
            <Spinner />
            {transferCode && <StatusLine>Ожидаем получения истории…</StatusLine>}
          </div>
          <StatusLine>{transferNote}</StatusLine>
          <ActionError>{actionError}</ActionError>
        </div>
      </DialogContent>
    </Dialog>
  );
}

/*
 * Leads the user through an account reset in two steps, both driven by the trust store. Until
 * resetChallengeReady is set, the password form passes the password to prepareAccountReset; after
 * that the loss form takes its place and, once its box is ticked, calls completeAccountReset. The
 * components keep only the typed password and the tick themselves. Errors come from the store, and
 * one that coincides with an expired proof also brings a button that starts over.
 */
import { useState } from 'react';
import { Button } from '../ui/button';
import { CheckField } from '../ui/check-field';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { Field } from '../ui/field';
import { ActionError } from './dialog-parts';
import { useBlockingDialog, useSecurity, useTrust } from './security';
import styles from './trust-dialogs.module.css';

/** The last way into new conversations, which gives the old ones up. */
export function AccountResetDialog() {
  const { trust } = useSecurity();
  const isOpen = useTrust((state) => state.accountResetOpen);
  const busy = useTrust((state) => state.busy);
  const isReady = useTrust((state) => state.resetChallengeReady);
  const proofExpired = useTrust((state) => state.resetProofExpired);
  const actionError = useTrust((state) => state.actionError);
  useBlockingDialog(isOpen);
  // Both the dialog's own closing and the cancel button come through here, so neither can abandon
  // a running request. The value from onOpenChange is ignored, because the dialog opens through
  // the store alone.
  const close = () => !busy && trust.askToReset(false);
  return (
    <Dialog open={isOpen} onOpenChange={close}>
      <DialogContent mobilePresentation="form" showCloseButton={!busy} forceOverlay>
        <DialogHeader title="Продолжить без прежней истории">
          Это крайний способ, если нет доверенного приложения и сохранённых кодов. Вы потеряете доступ к
          прежней зашифрованной истории. Аккаунт, участие в чатах, роли и владение сообществами сохранятся. У
          собеседников история останется. Новое общение использует новые ключи; для подключения к защищённой
          группе может потребоваться появление другого участника.
        </DialogHeader>
        <div className={styles.content}>
          {isReady ? <LossForm busy={busy} onClose={close} /> : <PasswordForm busy={busy} />}
          <ActionError>{actionError}</ActionError>
          {actionError && proofExpired && (
            <Button wide aria-disabled={busy} onClick={() => trust.restartAccountReset()}>
              Подтвердить пароль заново после истечения запроса
            </Button>
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}

function PasswordForm({ busy }: { busy: boolean }) {
  const { trust } = useSecurity();
  // Lives as long as this form: a failed attempt keeps the text for correction, and moving to the
  // loss form drops it.
  const [password, setPassword] = useState('');
  return (
    <form
      className={styles.content}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        // Repeats the busy check for submits that don't come from the button, such as Enter in the
        // field, so the password isn't sent twice.
        if (!busy) void trust.prepareAccountReset(password);
      }}
    >
      <Field
        label="Подтвердите пароль аккаунта"
        type="password"
        autoComplete="current-password"
        required
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      <Button type="submit" look="primary" wide busy={busy} busyLabel="Проверяем…">
        Подтвердить владение аккаунтом
      </Button>
    </form>
  );
}

function LossForm({ busy, onClose }: { busy: boolean; onClose: () => void }) {
  const { trust } = useSecurity();
  // Starts unticked on each mount, so whoever has to go back to the password step must give
  // consent again.
  const [lossConfirmed, setLossConfirmed] = useState(false);
  return (
    <>
      <p className={styles.hint}>
        Прежнее доверие и остальные сессии будут отозваны. Старые recovery-коды не откроют новую переписку.
        Текущая подтверждённая сессия сохранится.
      </p>
      <CheckField checked={lossConfirmed} onChange={setLossConfirmed}>
        Я понимаю, что прежняя история для меня потеряна
      </CheckField>
      <DialogFooter>
        <Button look="quiet" disabled={busy} onClick={onClose}>
          Отмена
        </Button>
        <Button
          look="danger-solid"
          busy={busy}
          busyLabel="Подключаем…"
          disabled={!lossConfirmed}
          onClick={() => trust.completeAccountReset()}
        >
          Продолжить с новыми ключами
        </Button>
      </DialogFooter>
    </>
  );
}

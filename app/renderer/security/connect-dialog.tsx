/*
 * Leads the user through getting the account's history from a trusted device or a recovery set.
 * The trust state is turned into one view, which picks both the heading and the body: a choice of
 * method, a running request, an ended one or the reset notice. Apart from the typed transfer code,
 * the components here keep no progress of their own; their buttons call trust, and the dialog
 * moves on when the trust state changes.
 */
import { useRef, useState } from 'react';
import { isRequestActive } from '../e2ee/devices/transfer-request';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../ui/dialog';
import { Disclosure } from '../ui/disclosure';
import { Field } from '../ui/field';
import { Spinner } from '../ui/spinner';
import { useFocusWhenShown } from '../ui/use-focus-when-shown';
import { ActionError, ComparedCode, StatusLine, useLastShown } from './dialog-parts';
import { HistoryQrPanel } from './qr-login-panel';
import { RESTORE_FAILED, RecoveryMethod } from './recovery-method';
import { RESET_ELSEWHERE_HINT, RESET_ELSEWHERE_TITLE, ResetElsewhere } from './reset-elsewhere';
import { useBlockingDialog, useSecurity, useTrust } from './security';
import styles from './trust-dialogs.module.css';
import type { DeviceTrustState } from './trust-state';

type View =
  | 'reset-elsewhere'
  | 'approval'
  | 'transfer-code'
  | 'connection-code'
  | 'declined'
  | 'expired'
  | 'recovery'
  | 'codes'
  | 'qr';

/**
 * The order decides: a reset made elsewhere hides any request, and a request, active or ended,
 * hides the chosen method. With connectMethod 'qr' and a declined request the view is 'declined';
 * once that request is gone it is 'qr' again.
 */
function viewOf({ resetElsewhere, outgoingRequest, outgoingViaQr, connectMethod }: DeviceTrustState): View {
  if (resetElsewhere) return 'reset-elsewhere';
  if (isRequestActive(outgoingRequest)) {
    // Stays on this view even after the request is accepted, so a request made by QR does not ask
    // for a transfer code.
    if (outgoingViaQr) return 'approval';
    // Acceptance alone is not enough: until envelopeDigest is there, the view remains
    // 'connection-code', where RunningRequest already says that the transfer is being prepared.
    const isReady = outgoingRequest?.status === 'accepted' && outgoingRequest.envelopeDigest;
    return isReady ? 'transfer-code' : 'connection-code';
  }
  if (outgoingRequest?.status === 'declined' || outgoingRequest?.status === 'expired') {
    return outgoingRequest.status;
  }
  return connectMethod;
}

const METHOD_HINT =
  'Вход в аккаунт выполнен. Подключение истории сохранит прежние сессии. На доверенном телефоне должен быть открыт тот же аккаунт.';
const AGAIN_HINT = 'Можно отправить новый запрос или выбрать другой способ.';

/**
 * The Record type demands a heading for each View, so a new view does not compile without one.
 */
const heads: Record<View, [title: string, description: string]> = {
  'reset-elsewhere': [RESET_ELSEWHERE_TITLE, RESET_ELSEWHERE_HINT],
  approval: ['Подтвердите на другом устройстве', 'Оставьте доверенное приложение открытым.'],
  'transfer-code': [
    'Шаг 2. Введите код передачи здесь',
    'Скопируйте код передачи из доверенного приложения и введите его в поле ниже.',
  ],
  'connection-code': [
    'Шаг 1. Введите код на доверенном устройстве',
    'В доверенном приложении откройте запрос подключения и введите показанный ниже код.',
  ],
  declined: ['Запрос отклонён', AGAIN_HINT],
  expired: ['Запрос истёк', AGAIN_HINT],
  recovery: ['Используйте набор восстановления', METHOD_HINT],
  codes: ['Подключение по проверочным кодам', METHOD_HINT],
  qr: ['Подключите это устройство по QR', METHOD_HINT],
};

/** Brings this device to the account's history. */
export function ConnectDialog() {
  const { trust } = useSecurity();
  const isOpen = useTrust((state) => state.connectOpen);
  // The selector returns the whole state, as viewOf and the views below use many of its fields;
  // the hook in the argument runs on each render, whether the dialog is open or not.
  const state = useLastShown(
    isOpen,
    useTrust((current) => current),
  );
  useBlockingDialog(isOpen);
  const view = viewOf(state);
  const [title, description] = heads[view];
  const isMethod = view === state.connectMethod;
  // Method is keyed by the view, so going from one method to another mounts it afresh and no
  // component state carries over. The error line is held back while the restore confirmation or
  // the account reset is open.
  return (
    <Dialog open={isOpen} onOpenChange={trust.closeConnect}>
      <DialogContent mobilePresentation="form">
        <DialogHeader title={title}>{description}</DialogHeader>
        <div className={styles.content}>
          {view === 'reset-elsewhere' ? (
            <ResetElsewhere busy={state.busy} />
          ) : isMethod ? (
            <Method key={view} state={state} isOpen={isOpen} />
          ) : view === 'declined' || view === 'expired' ? (
            <EndedRequest view={view} busy={state.busy} />
          ) : (
            <RunningRequest view={view} state={state} />
          )}
          {state.actionError && !state.restoreConfirmOpen && !state.accountResetOpen && (
            <ActionError>
              {view === 'recovery'
                ? RESTORE_FAILED
                : 'Не удалось завершить подключение. Проверьте код и подключение к сети, затем повторите.'}
            </ActionError>
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}

function RunningRequest({ view, state }: { view: View; state: DeviceTrustState }) {
  const { trust } = useSecurity();
  // The code to compare is shown only in 'connection-code'. There, status 'accepted' without an
  // envelopeDigest keeps the code in place and merely changes the line beside the spinner;
  // 'approval' has the spinner and the line without a code.
  return (
    <>
      {view === 'connection-code' && (
        <ComparedCode
          label="Код подключения"
          code={state.outgoingCode}
          copyLabel="Скопировать код"
          isBusy={state.busy}
          onCopy={() => trust.copy(state.outgoingCode)}
        />
      )}
      {view === 'transfer-code' ? (
        <TransferCodeForm busy={state.busy} />
      ) : (
        <div className={styles.row}>
          <Spinner />
          <StatusLine>
            {state.outgoingRequest?.status === 'accepted'
              ? 'Подключение подтверждено. Готовим защищённую передачу…'
              : 'Ожидаем подтверждения…'}
          </StatusLine>
        </div>
      )}
      <Disclosure summary="Подробнее">
        Закрытие окна не отменяет запрос. Он действует до ответа или истечения срока. Вернуться к нему можно в
        настройках безопасности.
        {/* The device that is to let this one in may be gone for good. */}
        <div>
          <Button look="link" onClick={() => trust.dismissRequest()}>
            Другой способ
          </Button>
        </div>
      </Disclosure>
    </>
  );
}

function TransferCodeForm({ busy }: { busy: boolean }) {
  const { trust } = useSecurity();
  // Nothing here clears the code after an attempt, so after a failure the user can correct it
  // instead of typing it anew; it goes when the view changes and the form unmounts.
  const [code, setCode] = useState('');
  const field = useRef<HTMLInputElement>(null);
  useFocusWhenShown(field);
  return (
    <form
      className={`${styles.content} ${styles.codeField}`}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, losing the
        // state.
        event.preventDefault();
        // Busy is checked again because Enter can submit without a click. The code is passed as
        // typed; even a single space counts as filled in.
        if (code && !busy) void trust.receiveHistory(code);
      }}
    >
      <Field
        label="Код передачи с другого устройства"
        ref={field}
        autoComplete="off"
        spellCheck={false}
        value={code}
        onChange={(event) => setCode(event.target.value)}
      />
      <Button type="submit" look="primary" wide busy={busy} busyLabel="Получаем историю…" disabled={!code}>
        Получить историю
      </Button>
    </form>
  );
}

/**
 * Both ways out only call trust: this screen stays until the trust state yields another view.
 */
function EndedRequest({ view, busy }: { view: 'declined' | 'expired'; busy: boolean }) {
  const { trust } = useSecurity();
  return (
    <>
      <StatusLine>
        {view === 'declined'
          ? 'На другом устройстве отказали в подключении. История не передана.'
          : 'Подтверждение не завершено вовремя. Для подключения нужен новый запрос.'}
      </StatusLine>
      <Button look="primary" wide busy={busy} onClick={() => trust.sendRequest()}>
        Отправить новый запрос
      </Button>
      <div>
        <Button look="link" onClick={() => trust.dismissRequest()}>
          Другой способ
        </Button>
      </div>
    </>
  );
}

/**
 * Offers the chosen method and, under the disclosure, links to the other two: with 'qr' these are
 * codes and recovery. The account reset joins them only when accountResetAvailable is set.
 */
function Method({ state, isOpen }: { state: DeviceTrustState; isOpen: boolean }) {
  const { trust } = useSecurity();
  const { connectMethod, accountResetAvailable, busy } = state;
  return (
    <>
      {connectMethod === 'codes' && (
        <>
          <p className={styles.hint}>
            Для входа потребуется обменяться проверочными кодами между доверенным приложением и приложением, в
            которое вы входите
          </p>
          <p className={styles.hint}>
            Шаг 1. Получите код здесь и введите его в запросе подключения в доверенном приложении. Шаг 2.
            Получите там код передачи и введите его здесь.
          </p>
          <Button
            look="primary"
            wide
            busy={busy}
            busyLabel="Отправляем запрос…"
            onClick={() => trust.sendRequest()}
          >
            Отправить запрос
          </Button>
        </>
      )}
      {connectMethod === 'qr' && <HistoryQrPanel isOpen={isOpen} />}
      {connectMethod === 'recovery' && <RecoveryMethod />}
      <Disclosure summary="Другой способ">
        {connectMethod !== 'codes' && (
          <Button look="link" onClick={() => trust.chooseMethod('codes')}>
            Подключить по проверочным кодам
          </Button>
        )}
        {connectMethod !== 'qr' && (
          <Button look="link" onClick={() => trust.chooseMethod('qr')}>
            Подключить по QR
          </Button>
        )}
        {connectMethod !== 'recovery' && (
          <Button look="link" onClick={() => trust.chooseMethod('recovery')}>
            Использовать набор восстановления
          </Button>
        )}
        {accountResetAvailable && (
          <Button look="link" onClick={() => trust.askToReset(true)}>
            Продолжить без прежней истории
          </Button>
        )}
      </Disclosure>
    </>
  );
}

/*
 * Scans the QR code of a computer, shows which device is asking, and lets the user approve or
 * refuse it after comparing a code. One LoginApproval keeps the progress in its store: the scanner
 * feeds it through inspect, Decision calls approve or decline, and the dialog chooses its content
 * from request, isApproved and isDone.
 */
import { ScanQrCode } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { ActionError, StatusLine } from '../dialog-parts';
import { useBlockingDialog, useSecurity } from '../security';
import { LoginApproval } from './login-approval';
import styles from './login-approval.module.css';
import { QrScanner } from './qr-scanner';

/** Lets a computer into the account by the code on its screen. */
export function LoginApprovalDialog({ onConnected }: { onConnected: () => void }) {
  const { createTransport } = useSecurity();
  // The initializer function makes one approval, with one transport, for the life of the
  // component; a plain argument would build new ones at each render.
  const [approval] = useState(() => new LoginApproval(createTransport()));
  const { request, busy, isApproved, isDone, status, error } = useStore(approval.state);
  const [isOpen, setOpen] = useState(false);
  useBlockingDialog(isOpen);
  // The effect does nothing but return reset as its cleanup, so it runs on unmounting and not when
  // the dialog closes.
  useEffect(() => approval.reset, [approval]);
  useEffect(() => {
    // onConnected is a dependency, so a parent that passes a new function while isDone holds gets
    // called again.
    if (isDone) onConnected();
  }, [isDone, onConnected]);
  // Changes the wording alone; both kinds of request go through the same approve and decline.
  const isHistory = !!request?.targetUserId;
  const loginTitle = isHistory ? 'Подключить историю на компьютере?' : 'Войти на компьютере?';
  return (
    <>
      <Button
        look="primary"
        onClick={() => {
          // Resetting on opening rather than on closing clears the last result without emptying
          // the dialog while it disappears.
          approval.reset();
          setOpen(true);
        }}
      >
        <ScanQrCode size={18} aria-hidden="true" />
        Сканировать QR для входа
      </Button>
      <Dialog open={isOpen} onOpenChange={() => !busy && setOpen(false)}>
        <DialogContent mobilePresentation="form" forceOverlay showCloseButton={!busy}>
          <DialogHeader title={request ? loginTitle : 'Сканировать QR для входа'}>
            {!request && 'Камера нужна только на телефоне.'}
            {request && `${request.deviceLabel} получит доступ к вашему аккаунту и переписке Nadri.`}
            {isHistory && ' На обоих устройствах открыт один аккаунт. Прежние сессии сохранятся.'}
          </DialogHeader>
          <div className={styles.content}>
            {!request && <QrScanner onScan={approval.inspect} disabled={busy} />}
            {request && !isApproved && (
              <Decision key={request.id} approval={approval} isHistory={isHistory} />
            )}
            <StatusLine>{status}</StatusLine>
            <ActionError>{error}</ActionError>
            {isApproved && (
              <Button look={isDone ? 'primary' : 'outline'} onClick={() => setOpen(false)}>
                {isDone ? 'Готово' : 'Закрыть'}
              </Button>
            )}
          </div>
        </DialogContent>
      </Dialog>
    </>
  );
}

/**
 * The caller keys this by request.id, so the tick for one compared code does not carry over to
 * another request. Approval needs that tick and time left; at zero seconds refusing is still
 * possible.
 */
function Decision({ approval, isHistory }: { approval: LoginApproval; isHistory: boolean }) {
  const { code, busy, secondsLeft } = useStore(approval.state);
  const [isCompared, setCompared] = useState(false);
  return (
    <>
      <p className={styles.code}>
        Код на компьютере: <strong>{code}</strong>
      </p>
      <CheckField checked={isCompared} onChange={setCompared}>
        Это мой компьютер, код совпадает
      </CheckField>
      <Button
        look="primary"
        wide
        busy={busy}
        disabled={!isCompared || secondsLeft === 0}
        onClick={() => void approval.approve()}
      >
        {isHistory ? 'Подключить историю на компьютере' : 'Войти на этом компьютере'}
      </Button>
      <p className={styles.hint}>Запрос действует ещё {secondsLeft} с.</p>
      <Button look="quiet" wide disabled={busy} onClick={() => void approval.decline()}>
        {isHistory ? 'Отклонить подключение' : 'Отказать во входе'}
      </Button>
    </>
  );
}

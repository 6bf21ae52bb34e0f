/*
 * Shows the QR code with which a phone lets this computer in, once in place of the sign-in form
 * and once in a dialog for a signed-in user who lacks the history. Both variants make a `QrLogin`
 * and give it to the same `Panel`, which starts it, draws its state and ends it when closed. They
 * differ in the services used, in the user id, which is missing before a sign-in, and in what
 * happens on success.
 */
import { ArrowLeft } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { platformAdapter } from '../core/page-services';
import { postQrLogin } from '../e2ee/devices/qr-login';
import { QrLoginTransport } from '../e2ee/qr-login-transport';
import { Button } from '../ui/button';
import { ActionError } from './dialog-parts';
import { QrCode } from './qr-code';
import { QrLogin, type QrLoginServices } from './qr-login';
import styles from './qr-login-panel.module.css';
import { useSecurity } from './security';

interface QrLoginPanelProps {
  onAuthSuccess: (accessToken: string) => Promise<void>;
  onCancel: () => void;
}

/** Before a sign-in there is no account whose services could be used. */
const pageLogin: QrLoginServices = {
  post: postQrLogin,
  platform: platformAdapter,
  createTransport: (userId) => new QrLoginTransport(platformAdapter, userId),
};

/** In place of the sign-in form: lets a phone of the account sign this computer in. */
export function QrLoginPanel({ onAuthSuccess, onCancel }: QrLoginPanelProps) {
  // One attempt for as long as the panel is mounted; without a user id it is a sign-in.
  const [login] = useState(() => new QrLogin(pageLogin, undefined, onAuthSuccess));
  return <Panel login={login} cancelLabel="Назад к входу" onCancel={onCancel} />;
}

/** For a user who is signed in already and lacks the history. Each opening of its dialog is a new attempt. */
export function HistoryQrPanel({ isOpen }: { isOpen: boolean }) {
  const { userId, platform, createTransport, trust } = useSecurity();
  const begin = () =>
    new QrLogin({ post: postQrLogin, platform, createTransport }, userId, trust.historyReceived);
  // Making a `QrLogin` does nothing yet; only `start` creates keys and a request.
  const [attempt, setAttempt] = useState(() => ({ isOpen, login: begin() }));
  // Set while rendering, so that React starts over at once and `Panel` isn't drawn with the old
  // attempt. Going from closed to open makes a new login; going from open to closed keeps the last
  // one, so its final state stays in place while the dialog goes away.
  if (attempt.isOpen !== isOpen) setAttempt({ isOpen, login: isOpen ? begin() : attempt.login });
  return (
    <Panel
      login={attempt.login}
      isOpen={isOpen}
      isHistory
      cancelLabel="Подключить по проверочным кодам"
      onCancel={() => trust.chooseMethod('codes')}
    />
  );
}

interface PanelProps {
  login: QrLogin;
  isOpen?: boolean;
  isHistory?: boolean;
  cancelLabel: string;
  onCancel: () => void;
}

function Panel({ login, isOpen = true, isHistory, cancelLabel, onCancel }: PanelProps) {
  const state = useStore(login.state);
  const { qrText, panelStatus, panelError, verificationCode, deviceLabel, secondsLeft, acceptedToken } =
    state;
  // `start` returns the function that ends the attempt, which React calls on closing, on
  // unmounting and before another login takes its place.
  useEffect(() => (isOpen ? login.start() : undefined), [login, isOpen]);
  return (
    <section aria-label="Вход по QR-коду" className={styles.panel}>
      {qrText && (
        <>
          <QrCode text={qrText} label="QR для входа на этом компьютере" />
          <p className={styles.comparison}>
            Код сверки: <strong>{verificationCode}</strong>
          </p>
        </>
      )}
      <output className={styles.hint}>{panelStatus}</output>
      {qrText && (
        <p className={styles.hint}>
          {deviceLabel}. QR действует ещё {secondsLeft} с.
        </p>
      )}
      <ActionError>{panelError}</ActionError>
      {!acceptedToken && (
        <Button look="quiet" onClick={onCancel}>
          {!isHistory && <ArrowLeft size={18} aria-hidden="true" />}
          {cancelLabel}
        </Button>
      )}
      {acceptedToken && !isHistory && (
        <Button look={state.historyFailed ? 'primary' : 'outline'} onClick={() => login.enter()}>
          {state.historyFailed ? 'Продолжить в Nadri' : 'Открыть Nadri, пока готовится история'}
        </Button>
      )}
    </section>
  );
}

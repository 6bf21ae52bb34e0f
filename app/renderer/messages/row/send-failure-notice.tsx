/*
 * Tells the user why a message wasn't sent, whether its text is kept on the device, and which code
 * and build to quote. The failure code is looked up through sendFailureDetails, and the build
 * label is computed once, when the module loads.
 */
import { type SendFailureCode, sendFailureDetails } from '@nadri/shared/chat/send-failure';
import { APP_VERSION } from '@nadri/shared/configuration';
import { isKeyWaitingText } from '@nadri/shared/e2ee/enrollment-error';
import { BUILD_ID } from '../../core/client-observation';
import styles from './send-failure-notice.module.css';

/** Names the running build, for support. */
export function clientBuildLabel(buildId: string, version: string): string {
  if (/^[0-9a-f]{16}$/.test(buildId)) return `web ${buildId}`;
  return /^(web|desktop):[0-9a-f-]{36}$/.test(buildId) ? buildId : `desktop ${version}`;
}

const BUILD_LABEL = clientBuildLabel(BUILD_ID, APP_VERSION);

interface SendFailureNoticeProps {
  error: string;
  code: SendFailureCode | undefined;
  durable: boolean;
  retry: () => void;
}

/** Why a message was not sent. A message that only waits for keys is sent automatically. */
export function SendFailureNotice({ error, code, durable, retry }: SendFailureNoticeProps) {
  const details = sendFailureDetails(code);
  // While keys are awaited, the error's own text replaces the message for the code, and there is
  // no button to retry.
  const isWaiting = isKeyWaitingText(error);
  return (
    <div role="status" className={styles.notice}>
      <p>
        <b>
          {durable
            ? 'Не отправлено. Текст сохранён на этом устройстве.'
            : 'Не отправлено. Текст пока не сохранён; оставьте Nadri открытым.'}
        </b>{' '}
        {isWaiting ? error : details.message}
      </p>
      <p>
        Код: {details.code}. Версия: {BUILD_LABEL}.
      </p>
      {!isWaiting && (
        <button type="button" onClick={retry}>
          Повторить
        </button>
      )}
    </div>
  );
}

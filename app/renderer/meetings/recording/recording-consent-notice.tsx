/*
 * Shows people who are about to join that a recording is requested, with a checkbox for their
 * consent. It subscribes to the RecordingNotice store and writes the choice back through
 * `setConsent`.
 */
import { Info } from 'lucide-react';
import { useStore } from 'zustand';
import { CheckField } from '../../ui/check-field';
import styles from './recording-consent-notice.module.css';
import { hasConsented, type RecordingNotice } from './recording-notice';
import { modeInText } from './recordings';

/** Asks for the consent to a recording, before joining. */
export function RecordingConsentNotice({ recording }: { recording: RecordingNotice }) {
  const state = useStore(recording.state);
  // Consent is stored as this notice's id, not as a boolean. A new request has another id, so the
  // box becomes unticked by itself.
  const { notice } = state;
  if (!notice) return null;
  return (
    <div role="alert" className={styles.notice}>
      <Info size={18} aria-hidden="true" />
      <div>
        <p>
          {`Организатор запрашивает запись: ${modeInText(notice.mode)}. Файл хранится в Nadri 7 дней и доступен только организатору.`}
        </p>
        <CheckField
          checked={hasConsented(state)}
          onChange={(isAgreed) => recording.setConsent(isAgreed ? notice.id : null)}
        >
          Согласен участвовать с записью
        </CheckField>
        <small>Без согласия можно остаться вне встречи.</small>
      </div>
    </div>
  );
}

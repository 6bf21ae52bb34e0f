/*
 * Shows what a signed-in user sees instead of the workspace when the consent status cannot be read
 * or required documents are not accepted yet. Both screens share one frame and leave retrying,
 * signing out and moving on to the callbacks of their parent. The consent screen sends all missing
 * codes in one request and numbers its submissions, so that an answer arriving after the user has
 * left is dropped.
 */
import type { AuthClient, LegalStatus } from '@nadri/api-client';
import { PRIVACY_CONTACT_EMAIL, PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { platformAdapter } from '../../core/page-services';
import { formErrorMessage } from '../../core/user-error-message';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Notice } from '../../ui/notice';
import styles from './legal-screens.module.css';

const SUPPORT_PAGE = `${PUBLIC_WEB_ORIGIN}/support`;

function openExternal(url: string): void {
  void platformAdapter.openExternal(url);
}

function LegalScreen(props: { title: string; description: string; children: ReactNode }) {
  return (
    <main className={styles.screen}>
      <section className={styles.card}>
        <h1>{props.title}</h1>
        <p>{props.description}</p>
        {props.children}
      </section>
    </main>
  );
}

function ContactButton() {
  return (
    <Button look="quiet" onClick={() => openExternal(`mailto:${PRIVACY_CONTACT_EMAIL}`)}>
      {PRIVACY_CONTACT_EMAIL}
    </Button>
  );
}

/** Also says that a sign-out did not succeed. */
function ConnectionNotice({ text }: { text: string | null }) {
  return text && <Notice title="Соединение нестабильно">{text}</Notice>;
}

interface LegalStatusUnavailableScreenProps {
  /**
   * While true, both retrying and signing out are disabled; the contact button stays usable.
   */
  pending: boolean;
  connectionNotice: string | null;
  onRetry: () => void;
  onLogout: () => void;
}

/** Instead of the workspace while the consent status cannot be read. */
export function LegalStatusUnavailableScreen(props: LegalStatusUnavailableScreenProps) {
  return (
    <LegalScreen
      title="Не удалось проверить согласия"
      description="Сервис правовых документов временно недоступен. Nadri не откроет рабочее пространство, пока не получит достоверный статус."
    >
      <Notice title="Подключение не выполнено">Повторите проверку или выйдите из аккаунта.</Notice>
      <ConnectionNotice text={props.connectionNotice} />
      <div className={styles.actions}>
        <ContactButton />
        <Button disabled={props.pending} onClick={props.onLogout}>
          Выйти
        </Button>
        <Button look="primary" busy={props.pending} disabled={props.pending} onClick={props.onRetry}>
          Повторить
        </Button>
      </div>
    </LegalScreen>
  );
}

interface LegalReconsentScreenProps {
  /**
   * Narrowed to the one method used, so a caller can pass any object that has it.
   */
  client: Pick<AuthClient, 'acceptLegalDocuments'>;
  status: LegalStatus;
  connectionNotice: string | null;
  onAccepted: (status: LegalStatus) => void;
  onLogout: () => void;
}

/** Instead of the workspace while required documents wait for acceptance. */
export function LegalReconsentScreen(props: LegalReconsentScreenProps) {
  const { client, status, onAccepted, onLogout } = props;
  // Codes of the ticked documents, in the order of ticking. The array is replaced and never
  // changed in place, so React notices each change.
  const [checked, setChecked] = useState<readonly string[]>([]);
  const [submitting, setSubmitting] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /** One id for every retry on this screen: the service recognises the repeat. */
  const [requestId] = useState(() => crypto.randomUUID());
  /** The submission whose result still counts; leaving the screen changes it. */
  const current = useRef(0);
  // The empty dependency list makes this cleanup run on unmounting. An answer that comes later
  // then no longer matches and calls neither onAccepted nor a state setter.
  useEffect(
    () => () => {
      current.current += 1;
    },
    [],
  );

  // Keeps the order of status.documents. A missing code without a listed document gets no checkbox
  // and is not sent either.
  const documents = status.documents.filter((document) =>
    status.missingRequiredCodes.includes(document.code),
  );
  const codes = documents.map((document) => document.code);
  // The length has to be checked because every() is true for an empty list, which would enable the
  // button with nothing to confirm. With two codes and only the first ticked the result is false.
  const complete = codes.length > 0 && codes.every((code) => checked.includes(code));

  async function submit() {
    current.current += 1;
    // Remembers the number of this attempt for the comparisons after the await. The first
    // submission takes 1, leaving raises the counter to 2, and its answer then finds 1 against 2
    // and is ignored.
    const submission = current.current;
    setSubmitting(true);
    setError(null);
    try {
      const accepted = await client.acceptLegalDocuments(codes, requestId);
      if (submission === current.current) onAccepted(accepted);
    } catch (failure) {
      // A failure of an outdated submission is not shown, since the user has already turned to
      // signing out.
      if (submission !== current.current) return;
      setError(formErrorMessage(failure, 'Не удалось сохранить подтверждение. Повторите попытку.'));
    } finally {
      // This block also runs after the early return above, so it needs its own check. Otherwise an
      // old attempt could end the busy state of a newer one.
      if (submission === current.current) setSubmitting(false);
    }
  }

  function leave() {
    // Has to come before onLogout(), so that an acceptance still under way cannot report success
    // once signing out has begun.
    current.current += 1;
    // A sign-out that the service does not confirm leaves the screen in place and usable.
    setSubmitting(false);
    onLogout();
  }

  return (
    <LegalScreen
      title="Подтвердите правовые документы"
      description="Пока вы не подтвердите документы, чаты, звонки, голосовые каналы и другие функции Nadri будут недоступны."
    >
      <fieldset className={styles.documents}>
        <legend>Обязательные подтверждения</legend>
        {documents.map((document) => (
          <div key={document.code} className={styles.document}>
            <CheckField
              id={`reconsent-${document.code}`}
              checked={checked.includes(document.code)}
              onChange={(on) =>
                setChecked(
                  on ? [...checked, document.code] : checked.filter((code) => code !== document.code),
                )
              }
            >
              {document.title}
            </CheckField>
            <Button
              look="link"
              className={styles.version}
              onClick={() => openExternal(document.versionedUrl)}
            >
              Версия {document.currentVersion}
            </Button>
          </div>
        ))}
      </fieldset>
      {error && <Notice title="Не удалось продолжить">{error}</Notice>}
      <ConnectionNotice text={props.connectionNotice} />
      <Button look="primary" wide busy={submitting} disabled={!complete || submitting} onClick={submit}>
        Подтвердить и открыть Nadri
      </Button>
      <div className={styles.actions}>
        <Button look="quiet" onClick={() => openExternal(SUPPORT_PAGE)}>
          Поддержка
        </Button>
        <ContactButton />
        <Button onClick={leave}>Выйти</Button>
      </div>
    </LegalScreen>
  );
}

/*
 * Shows the signed-out screen, where a person signs in with a password, signs in by QR code or
 * registers. The screen holds the mode and whether the QR panel is open; one form serves both
 * password modes and holds the typed values, consents and errors. A submit goes through a single
 * guard to either registration or login, which stores the tokens first and then reports to the
 * caller. Legal documents are fetched when registration is opened, and their links open through
 * the platform adapter.
 */
import type { LegalDocument } from '@nadri/api-client';
import { ArrowRight, Eye, EyeOff, LockKeyhole, QrCode, RefreshCw } from 'lucide-react';
import { type FormEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { authApi, platformAdapter } from '../../core/page-services';
import { formErrorMessage } from '../../core/user-error-message';
import { QrLoginPanel } from '../../security/qr-login-panel';
import { BrandMark } from '../../ui/brand-mark';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { useServerHealth } from './server-health';
import styles from './sign-in.module.css';

/** The two documents that an account must accept, in the order the service expects. */
const REGISTRATION_DOCUMENTS = ['terms', 'personal-data-consent'];

/**
 * Keyed by the status that useServerHealth returns, so a new status there needs a label here.
 */
const HEALTH_LABELS = { checking: 'Проверяем', connected: 'Сервер в сети', disconnected: 'Нет связи' };

interface AuthScreenProps {
  /** Called once the session is stored; the flag comes only with a registration. */
  onAuthSuccess: (accessToken: string, verificationEmailSent?: boolean) => Promise<void>;
  /**
   * Shown above the form in both password modes and left out while the QR panel is open.
   */
  sessionMessage?: string | null;
}

export function AuthScreen({ onAuthSuccess, sessionMessage }: AuthScreenProps) {
  const [mode, setMode] = useState<'login' | 'register'>('login');
  const [qrMode, setQrMode] = useState(false);
  const { status, check } = useServerHealth();
  const registering = mode === 'register';

  // Also closes the QR panel. The panel can be opened only from sign-in, so pressing the footer
  // button there leads to registration.
  function switchMode() {
    setQrMode(false);
    setMode(registering ? 'login' : 'register');
  }

  return (
    <main className={styles.screen}>
      <header className={styles.brand}>
        <div className={styles.mark}>
          <BrandMark className={styles.logo} />
          <span>nadri</span>
        </div>
        {!qrMode && (
          <h1>
            Общайся с командой <span className={styles.together}>без VPN</span>
          </h1>
        )}
      </header>
      <section className={styles.card}>
        <header className={styles.cardHeader}>
          <h2 data-large={qrMode || undefined}>
            {qrMode ? 'Отсканируйте QR телефоном' : registering ? 'Регистрация' : 'Вход'}
          </h2>
          {!qrMode && (
            <output className={styles.pill} data-status={status}>
              {HEALTH_LABELS[status]}
            </output>
          )}
        </header>
        {qrMode ? (
          <QrLoginPanel onAuthSuccess={onAuthSuccess} onCancel={() => setQrMode(false)} />
        ) : (
          <>
            {!registering && (
              <Button wide onClick={() => setQrMode(true)}>
                <QrCode size={19} aria-hidden="true" />
                Войти по QR-коду
              </Button>
            )}
            {sessionMessage && <Notice title="Требуется повторный вход">{sessionMessage}</Notice>}
            {status === 'disconnected' && (
              <Notice
                title="Нет подключения к серверу"
                action={
                  <Button
                    look="icon"
                    title="Повторить проверку"
                    aria-label="Повторить проверку"
                    onClick={check}
                  >
                    <RefreshCw size={17} aria-hidden="true" />
                  </Button>
                }
              >
                Проверьте соединение и попробуйте снова.
              </Notice>
            )}
          </>
        )}
        <CredentialsForm
          hidden={qrMode}
          registering={registering}
          onRegistered={() => setMode('login')}
          onAuthSuccess={onAuthSuccess}
        />
        <footer className={styles.footer}>
          {registering ? 'Уже есть аккаунт?' : 'Впервые в Nadri?'}{' '}
          <Button look="link" onClick={switchMode}>
            {registering ? 'Войти' : 'Создать аккаунт'}
          </Button>
        </footer>
      </section>
    </main>
  );
}

interface CredentialsFormProps extends Pick<AuthScreenProps, 'onAuthSuccess'> {
  /** The fields keep their values behind the QR panel. */
  hidden: boolean;
  registering: boolean;
  /**
   * Runs after a registration that did not fail, whether or not it brought tokens.
   */
  onRegistered: () => void;
}

/**
 * Stays mounted in every mode, so name, e-mail and password survive both the QR panel and a switch
 * between sign-in and registration.
 */
function CredentialsForm({ hidden, registering, onRegistered, onAuthSuccess }: CredentialsFormProps) {
  const [name, setName] = useState('');
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  const [confirmation, setConfirmation] = useState('');
  const [mismatch, setMismatch] = useState(false);
  const [passwordShown, setPasswordShown] = useState(false);
  const [termsAccepted, setTermsAccepted] = useState(false);
  const [personalDataAccepted, setPersonalDataAccepted] = useState(false);
  // Null means not loaded yet. Once loaded, the list is kept, so reopening registration does not
  // fetch it again.
  const [documents, setDocuments] = useState<LegalDocument[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [submitting, setSubmitting] = useState(false);
  // A ref, because a second submit can come before React has rendered the submitting state; the
  // ref changes at once, while the state only drives the button.
  const underWay = useRef(false);
  // Identifies one registration attempt. It outlives a failed request, so sending the same data
  // again carries the same id; null makes the next attempt create a new one.
  const registrationRequestId = useRef<string | null>(null);
  const confirmationField = useRef<HTMLInputElement>(null);

  // Remembers the mode of the last render, so that a switch resets the form during rendering and
  // the old error or ticks never appear in the new mode. Updating shownMode first makes the
  // condition false on the repeated render, which would otherwise loop.
  const [shownMode, setShownMode] = useState(registering);
  if (shownMode !== registering) {
    setShownMode(registering);
    setError(null);
    setConfirmation('');
    setMismatch(false);
    setTermsAccepted(false);
    setPersonalDataAccepted(false);
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another mode is another registration attempt.
  useEffect(() => {
    // Refs should not be written during rendering, so this reset waits for an effect instead of
    // joining the state resets above.
    registrationRequestId.current = null;
  }, [registering]);

  // Turns false when the list arrives or the form returns to sign-in, which also ends the effect
  // below.
  const catalogNeeded = registering && documents === null;
  useEffect(() => {
    if (!catalogNeeded) return;
    // Set by the cleanup, so an answer that comes after the person has gone back to sign-in
    // changes nothing; otherwise a late catalog failure would show its error on the sign-in form.
    let dropped = false;
    authApi.getLegalCatalog().then(
      (catalog) => !dropped && setDocuments(catalog.documents),
      () =>
        !dropped &&
        setError('Не удалось загрузить правовые документы. Проверьте соединение и повторите попытку.'),
    );
    return () => {
      dropped = true;
    };
  }, [catalogNeeded]);

  /** An edited name, e-mail or password makes another registration of it. */
  function edit(set: (value: string) => void, value: string) {
    // Any change counts, even one that is undone: typing a letter and deleting it still leads to a
    // new id.
    registrationRequestId.current = null;
    set(value);
  }

  // Sends the registration and, if tokens come back, signs the person in with them. Any rejection
  // goes up to submit, which shows it, and skips the lines that end the attempt, so the request id
  // stays for the retry.
  async function register() {
    if (!termsAccepted || !personalDataAccepted) return;
    // Creates an id only when there is none. After a failure with unchanged fields the old one is
    // reused; after an edit it is null and a new one is made.
    registrationRequestId.current ??= crypto.randomUUID();
    const answer = await authApi.register(
      email,
      password,
      name,
      REGISTRATION_DOCUMENTS,
      registrationRequestId.current,
    );
    // An answer without an access token still counts as registered: nothing is stored, and the
    // form goes to sign-in with the e-mail and password already filled in.
    if (answer.accessToken) {
      // The tokens must be stored before onAuthSuccess runs, because its contract promises a
      // stored session.
      platformAdapter.saveSession(answer.accessToken, answer.refreshToken);
      await onAuthSuccess(answer.accessToken, answer.verificationEmailSent);
    }
    // Reached only on success, so the finished attempt's id cannot be attached to a later
    // registration.
    registrationRequestId.current = null;
    onRegistered();
  }

  // Without an access token in the answer it stores nothing and does not call onAuthSuccess.
  async function signIn() {
    const answer = await authApi.login(email, password);
    if (!answer.accessToken) return;
    platformAdapter.saveSession(answer.accessToken, answer.refreshToken);
    await onAuthSuccess(answer.accessToken);
  }

  // The one entry for both modes, reached by the button or by Enter. It turns away a repeat, then
  // checks the passwords, and only then takes the lock, so a mismatch returns with nothing to
  // release.
  async function submit(event: FormEvent) {
    event.preventDefault();
    if (underWay.current) return;
    // Compared only when registering, since sign-in has no confirmation field. With 'secret' and
    // 'secretx' the message appears, focus moves to the repeated password and no request is sent.
    if (registering && password !== confirmation) {
      setMismatch(true);
      confirmationField.current?.focus();
      return;
    }
    underWay.current = true;
    setSubmitting(true);
    setError(null);
    try {
      // The await matters: without it a rejection would bypass the catch, and the lock would be
      // released while the request was still running.
      await (registering ? register() : signIn());
    } catch (failure) {
      console.error('[auth] sign-in failed', failure);
      setError(formErrorMessage(failure, 'Ошибка при входе'));
    } finally {
      // Released on success and on failure alike, so a failed attempt can be sent again.
      underWay.current = false;
      setSubmitting(false);
    }
  }

  // Must stay below all the hooks, because React needs the same hooks on each render. Returning
  // null removes the fields from the page but keeps their state.
  if (hidden) return null;
  // A catalog that has not loaded counts as missing consent, so registration stays disabled until
  // the documents have arrived, even with both boxes ticked. Sign-in ignores this value.
  const consentsMissing = !termsAccepted || !personalDataAccepted || documents === null;
  const privacyPolicy = documents?.find((document) => document.code === 'privacy-policy');

  return (
    <>
      {error && <Notice title="Не удалось продолжить">{error}</Notice>}
      <form className={styles.form} onSubmit={submit}>
        {registering && (
          <Field
            label="Имя"
            name="name"
            autoComplete="name"
            enterKeyHint="next"
            placeholder="Как к вам обращаться"
            required
            value={name}
            onChange={(event) => edit(setName, event.target.value)}
          />
        )}
        <Field
          label="Электронная почта"
          name="email"
          type="email"
          autoComplete="username"
          enterKeyHint="next"
          placeholder="anna@company.ru"
          required
          value={email}
          onChange={(event) => edit(setEmail, event.target.value)}
        />
        <Field
          label="Пароль"
          name="password"
          type={passwordShown ? 'text' : 'password'}
          autoComplete={registering ? 'new-password' : 'current-password'}
          enterKeyHint={registering ? 'next' : 'done'}
          placeholder="Введите пароль"
          required
          value={password}
          error={error}
          errorHidden
          leading={<LockKeyhole size={17} aria-hidden="true" />}
          trailing={
            <Button
              look="icon"
              aria-label={passwordShown ? 'Скрыть пароль' : 'Показать пароль'}
              aria-pressed={passwordShown}
              onClick={() => setPasswordShown(!passwordShown)}
            >
              {passwordShown ? <EyeOff size={17} aria-hidden="true" /> : <Eye size={17} aria-hidden="true" />}
            </Button>
          }
          onChange={(event) => {
            // The mismatch message concerns both password fields, so changing either one clears
            // it; they are compared again only on the next submit.
            setMismatch(false);
            edit(setPassword, event.target.value);
          }}
        />
        {registering && (
          <>
            <Field
              ref={confirmationField}
              label="Повторите пароль"
              name="password-confirmation"
              type="password"
              autoComplete="new-password"
              enterKeyHint="done"
              required
              value={confirmation}
              error={mismatch ? 'Пароли не совпадают.' : null}
              onChange={(event) => {
                // Sets the value without edit, because the confirmation is never sent: correcting
                // it keeps the request id, and the retry remains the same registration.
                setMismatch(false);
                setConfirmation(event.target.value);
              }}
            />
            <fieldset className={styles.consents}>
              <legend>Обязательные подтверждения</legend>
              <CheckField name="termsAccepted" required checked={termsAccepted} onChange={setTermsAccepted}>
                Я принимаю{' '}
                <DocumentLink documents={documents} code="terms">
                  Пользовательское соглашение
                </DocumentLink>
              </CheckField>
              <CheckField
                name="personalDataAccepted"
                required
                checked={personalDataAccepted}
                onChange={setPersonalDataAccepted}
              >
                Я даю согласие на обработку персональных данных{' '}
                {documents?.some((document) => document.code === 'personal-data-consent') && (
                  <DocumentLink documents={documents} code="personal-data-consent">
                    Открыть согласие
                  </DocumentLink>
                )}
              </CheckField>
            </fieldset>
            <p className={styles.policy}>
              {privacyPolicy ? (
                <DocumentLink documents={documents} code="privacy-policy">
                  Политика обработки персональных данных
                </DocumentLink>
              ) : (
                'Загружаем политику обработки персональных данных…'
              )}
            </p>
          </>
        )}
        <Button
          type="submit"
          look="primary"
          wide
          busy={submitting}
          disabled={submitting || (registering && consentsMissing)}
        >
          {submitting ? (
            registering ? (
              'Создаём аккаунт'
            ) : (
              'Входим'
            )
          ) : (
            <>
              {registering ? 'Зарегистрироваться' : 'Войти в Nadri'}
              <ArrowRight size={18} aria-hidden="true" />
            </>
          )}
        </Button>
      </form>
    </>
  );
}

interface DocumentLinkProps {
  documents: LegalDocument[] | null;
  /**
   * Matched exactly against the codes in the catalog, such as 'terms' or 'privacy-policy'.
   */
  code: string;
  children: string;
}

/** Opens the document outside; inside a label the click must neither navigate nor toggle the box. */
function DocumentLink({ documents, code, children }: DocumentLinkProps) {
  const document = documents?.find((candidate) => candidate.code === code);
  // Until the catalog has loaded, or when it lacks this code, the words appear as plain text, so
  // the sentence around them still reads whole. The personal data consent checks for its document
  // beforehand, because its separate words 'Открыть согласие' make sense only as a link.
  if (!document) return <>{children}</>;
  const open = (event: MouseEvent) => {
    // The href makes this a real link for the keyboard and screen readers, while cancelling the
    // default leaves the opening to the platform adapter alone.
    event.preventDefault();
    event.stopPropagation();
    void platformAdapter.openExternal(document.versionedUrl);
  };
  return (
    <a href={document.versionedUrl} onClick={open}>
      {children}
    </a>
  );
}

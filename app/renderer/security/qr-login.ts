/*
 * Carries out one attempt of a computer to be let in by a phone. `start` sets off `run`, which
 * shows a QR code, polls until the phone has approved, takes the session and then waits for the
 * history to arrive. Everything the page draws goes through `change` into one store. `isOver` ends
 * the attempt for good: the loops check it after waiting, `wake` cuts a running pause short, and
 * `change` writes nothing more. A `userId` makes it an attempt for the history alone, in which the
 * present session has to stay the same throughout.
 */
import { text } from '@nadri/api-client/reading';
import { accountResetElsewhere } from '@nadri/shared/e2ee/enrollment-error';
import type { QrInvitation } from '@nadri/shared/e2ee/recovery-qr';
import { createStore } from 'zustand/vanilla';
import { assertSameSession, readSessionClaims, type SessionClaims } from '../core/access-token';
import { beforeClosing } from '../core/closing';
import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  HISTORY_DECLINED,
  LOGIN_KEY_CHANGED,
  loginEnvelopeCode,
  loginKeyDigest,
  loginQrText,
  openLoginEnvelope,
  type postQrLogin,
  type QrLoginRequest,
} from '../e2ee/devices/qr-login';
import type { QrLoginTransport } from '../e2ee/qr-login-transport';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../e2ee/transport-errors';

const LIFETIME_MS = 180_000;
const POLL_MS = 2000;
const POLL_AFTER_FAILURE_MS = 4000;

const SCAN =
  'На доверенном телефоне откройте Nadri → Настройки → Безопасность → Сканировать QR для входа. Сверьте код и подтвердите подключение. Оставьте Nadri открытой на обоих устройствах.';
const CONFIRMED =
  'Вход подтверждён. Получаем вашу зашифрованную переписку. Держите Nadri на телефоне открытой.';
const NO_HISTORY_QR =
  'Не удалось подготовить QR для истории. Проверьте соединение или подключитесь по проверочным кодам.';
const NO_LOGIN_QR = 'Вход по QR сейчас недоступен. Вернитесь к обычному входу и попробуйте позже.';
const KEY_CHANGED =
  'Сервер подменил ключ этого компьютера. QR не показан, чтобы доступ к вашей переписке не получил кто-то другой.';
const SESSION_ENDED = 'Сессия завершена или изменена. Начните подключение заново в текущем аккаунте.';
const MISMATCH = 'Аккаунты не совпадают. На телефоне и в этом приложении должен быть открыт один аккаунт.';
const EXPIRED = 'Срок QR истёк. Вернитесь и создайте новый.';
const POLL_FAILED = 'Не удалось проверить вход. Проверьте соединение; повторяем попытку.';
const TRANSFER_FAILED =
  'Вход выполнен, но подключение истории прервалось. Продолжите в Nadri и повторите подключение в настройках.';
const RESET_ELSEWHERE =
  'Вход выполнен. Аккаунт перешёл на новые ключи на другом устройстве: продолжите в Nadri, чтобы решить, что будет с сохранёнными здесь чатами.';
const TRANSFER_EXPIRED =
  'Срок переноса истёк. Вход выполнен; повторите подключение истории в настройках Nadri.';
const HISTORY_LATE =
  'Вход выполнен, но история пока недоступна. Оставьте телефон открытым или продолжите в Nadri и повторите подключение в настройках.';

interface Session {
  accessToken: string;
  refreshToken: string;
  userId: string;
}

export interface QrLoginState {
  /** Empty while there is nothing to scan, or nothing any more. */
  readonly qrText: string;
  readonly verificationCode: string;
  readonly deviceLabel: string;
  readonly secondsLeft: number;
  readonly panelStatus: string;
  readonly panelError: string;
  /**
   * Set once this computer is let in; from then on `enter` works and `cancel` no longer takes the
   * request back.
   */
  readonly acceptedToken: string | null;
  /**
   * Doesn't mean the end: a network failure raises it too while the attempts go on, and success
   * lowers it in `askForHistory`.
   */
  readonly historyFailed: boolean;
}

type LoginTransport = Pick<
  QrLoginTransport,
  'hasTrustedLocalHistory' | 'acknowledgeLogin' | 'createTransfer' | 'loginHistoryReady'
>;

export interface QrLoginServices {
  readonly post: typeof postQrLogin;
  readonly platform: {
    getToken(): string | null | undefined;
    saveSession(accessToken: string, refreshToken: string): void;
    readonly offline?: { startOfflineSession(accessToken: string): unknown };
  };
  createTransport(userId: string): LoginTransport;
}

const statusOf = (error: unknown): number | undefined =>
  apiFailureStatus(error) ?? (error as { status?: number } | null)?.status;

/**
 * One attempt to be let in by a phone that scans this computer's code: into an account, or, with a `userId`, to the
 * history of the account that is signed in.
 */
export class QrLogin {
  readonly state = createStore<QrLoginState>(() => ({
    qrText: '',
    verificationCode: '',
    deviceLabel: '',
    secondsLeft: LIFETIME_MS / 1000,
    panelStatus: 'Готовим QR…',
    panelError: '',
    acceptedToken: null,
    historyFailed: false,
  }));
  private isOver = false;
  /**
   * Null before the service has created it and after it was taken back or has succeeded.
   */
  private request: QrLoginRequest | null = null;
  private keys!: CryptoKeyPair;
  private claims: SessionClaims | null = null;
  /**
   * Kept between polls, so a failure while taking the session doesn't lose the opened envelope.
   */
  private invitation: QrInvitation | null = null;
  /** By how much this computer's clock is ahead of the service, as far as it matters. */
  private clockLead = 0;
  private wake = () => {};

  constructor(
    private readonly services: QrLoginServices,
    private readonly userId: string | undefined,
    private readonly onAuthSuccess: (accessToken: string) => unknown,
  ) {}

  /** Begins; the returned function ends the attempt, and the request with it unless the phone has let this computer in. */
  start(): () => void {
    const countdown = setInterval(() => this.countDown(), 1000);
    const stop = () => this.stop();
    window.addEventListener('pagehide', stop);
    // Gets the promise of `stop`, so the closing application can wait until the service has heard.
    const takeBack = beforeClosing(stop);
    void this.run();
    return () => {
      clearInterval(countdown);
      window.removeEventListener('pagehide', stop);
      takeBack();
      void this.stop();
    };
  }

  /** Resolves when the service knows. */
  stop(): Promise<void> {
    // Set before the wake-up, so the loop that goes on sees it and ends.
    this.isOver = true;
    this.wake();
    return this.cancel();
  }

  /** Into the application, whether the history has come or not. */
  enter(): void {
    const { acceptedToken } = this.state.getState();
    if (acceptedToken) this.succeed(acceptedToken);
  }

  private change(change: Partial<QrLoginState>): void {
    if (!this.isOver) this.state.setState(change);
  }

  private now(): number {
    return Date.now() - this.clockLead;
  }

  private timeLeft(): number {
    // Before there is a request the full time is shown; afterwards it never falls below 0.
    return this.request ? Math.max(0, Date.parse(this.request.expiresAt) - this.now()) : LIFETIME_MS;
  }

  private countDown(): void {
    this.change({ secondsLeft: Math.ceil(this.timeLeft() / 1000) });
  }

  private wait(milliseconds: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, milliseconds);
      // Lets `stop` and `succeed` end the pause early; each new pause puts its own function here.
      this.wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }

  private async cancel(): Promise<void> {
    const { request } = this;
    // Taken out before anything is awaited, so a second call finds null and does nothing.
    this.request = null;
    if (!request || this.state.getState().acceptedToken) return;
    await this.services.post('cancel', { id: request.id }).catch(() => {});
  }

  /** The signed-in session must stay the one it began in. */
  private token(): string | undefined {
    // Before a sign-in there are no claims to compare with, and requests go out without a token.
    return this.claims ? assertSameSession(this.claims, this.services.platform.getToken()) : undefined;
  }

  /** The end of the session that wants the history ends the attempt. */
  private endsSession(error: unknown): boolean {
    const status = statusOf(error);
    // Without a `userId`, a 401 or 403 counts as an ordinary failure and doesn't end the attempt.
    const isEnd =
      errorText(error) === 'QR_SESSION_CHANGED' || (!!this.userId && (status === 401 || status === 403));
    if (isEnd) {
      // Nothing leads into the application any more, only back.
      this.change({ qrText: '', panelStatus: '', panelError: SESSION_ENDED, acceptedToken: null });
      // Has to follow the change above, since nothing is written once the attempt is over; the
      // emptied `acceptedToken` also lets `cancel` take the request back.
      void this.stop();
    }
    return isEnd;
  }

  private async run(): Promise<void> {
    try {
      await this.showCode();
    } catch (error) {
      const failure = this.userId ? NO_HISTORY_QR : NO_LOGIN_QR;
      const panelError = errorText(error) === LOGIN_KEY_CHANGED ? KEY_CHANGED : failure;
      this.change({ panelStatus: '', panelError });
      void this.cancel();
      return;
    }
    let session: Session | undefined;
    while (!this.isOver && !session) {
      let pause = POLL_MS;
      try {
        session = await this.poll();
        if (session) break;
      } catch (error) {
        if (this.isOver || this.endsSession(error)) return;
        const text = errorText(error);
        // The service no longer knowing the request, a 404, is told as expiry.
        const isExpired = text === 'QR_EXPIRED' || statusOf(error) === 404;
        if (isExpired || text === 'QR_ACCOUNT_MISMATCH') {
          this.change({ qrText: '', panelStatus: '', panelError: isExpired ? EXPIRED : MISMATCH });
          return;
        }
        if (text === 'QR_REFUSED') return;
        this.change({ panelError: POLL_FAILED });
        pause = POLL_AFTER_FAILURE_MS;
      }
      await this.wait(pause);
    }
    if (!this.isOver && session && this.invitation) await this.receiveHistory(session, this.invitation);
  }

  private async showCode(): Promise<void> {
    const { post, platform } = this.services;
    this.keys = await generateLoginKeyPair();
    if (this.userId) {
      this.claims = readSessionClaims(platform.getToken());
      // The token may belong to someone other than the user for whom the attempt was made.
      if (this.claims?.userId !== this.userId) throw new Error('QR_SESSION_CHANGED');
    }
    const publicKey = await exportLoginPublicKey(this.keys);
    if (this.isOver) return;
    const action = this.userId ? 'create-history' : 'create';
    const request = await post<QrLoginRequest>(action, { publicKey }, this.token());
    // Stored before the check, because `stop` may have come during the call and found no request
    // to take back; `cancel` then needs it.
    this.request = request;
    if (this.isOver) {
      void this.cancel();
      return;
    }
    // A plain sign-in names no target, be it null or undefined; an attempt for the history must
    // name its own user.
    if ((request.targetUserId ?? undefined) !== this.userId) throw new Error('QR_ACCOUNT_MISMATCH');
    // The phone seals the envelope for the key the service has passed on, so with a foreign key
    // someone else could open it. No code may be shown then.
    if (request.publicKey !== publicKey) throw new Error(LOGIN_KEY_CHANGED);
    const lifetime = Date.parse(request.expiresAt) - Date.now();
    // A new request has at most the full lifetime left, so anything outside shows a wrong clock.
    // 200 s ahead, 180 s become -20 s, and the lead is 180 + 20 = 200 s; 100 s behind, they become
    // 280 s, and the lead is -100 s. A clock 60 s ahead leaves 120 s, which is within range: the
    // lead stays 0 and the countdown starts at 120.
    if (lifetime <= 0 || lifetime > LIFETIME_MS) this.clockLead = LIFETIME_MS - lifetime;
    const verificationCode = await loginEnvelopeCode(request);
    this.countDown();
    const { deviceLabel, id } = request;
    // The QR carries the digest of this computer's key past the service, so the phone can notice a
    // swapped one.
    const qrText = loginQrText(id, await loginKeyDigest(publicKey));
    this.change({ verificationCode, deviceLabel: text(deviceLabel), qrText, panelStatus: SCAN });
  }

  /** Returns the session that the phone has approved, as soon as there is one. */
  private async poll(): Promise<Session | undefined> {
    const { request, services } = this;
    if (!request || this.timeLeft() === 0) throw new Error('QR_EXPIRED');
    const { id } = request;
    const action = this.userId ? 'poll-history' : 'poll';
    const { status, ciphertext } = await services.post<QrLoginRequest>(action, { id }, this.token());
    if (this.isOver) return undefined;
    this.change({ panelError: '' });
    if (status === 'declined' || status === 'cancelled') {
      const panelError = status === 'declined' ? 'На телефоне отказались от входа.' : 'Вход отменён.';
      this.change({ qrText: '', panelStatus: '', panelError });
      throw new Error('QR_REFUSED');
    }
    if (status === 'approved' && ciphertext) {
      this.invitation ??= await openLoginEnvelope(request, this.keys, ciphertext, this.now());
    }
    // `consumed` is good enough only with an invitation opened by an earlier poll, as when taking
    // the session failed after the service had counted it.
    if ((status !== 'approved' && status !== 'consumed') || !this.invitation || this.isOver) return undefined;
    return this.takeSession(id, this.invitation);
  }

  private async takeSession(id: string, { userId }: QrInvitation): Promise<Session | undefined> {
    const { post, platform } = this.services;
    if (this.userId && userId !== this.userId) throw new Error('QR_ACCOUNT_MISMATCH');
    const session: Session = this.userId
      ? { accessToken: this.token() ?? '', refreshToken: '', userId }
      : await post<Session>('consume', { id });
    if (this.isOver) {
      // `stop` has already emptied `request`, so `cancel` could no longer do this.
      this.services.post('cancel', { id }).catch(() => {});
      return undefined;
    }
    if (session.userId !== userId) throw new Error('QR_ACCOUNT_MISMATCH');
    if (!this.userId) {
      platform.saveSession(session.accessToken, session.refreshToken);
      // A browser's other tabs would go on with its one cookie while this one waits for the history.
      platform.offline?.startOfflineSession(session.accessToken);
      // From here on `token` holds a sign-in to its new session as well.
      this.claims = readSessionClaims(session.accessToken);
    }
    this.change({
      acceptedToken: session.accessToken,
      qrText: '',
      panelStatus: CONFIRMED,
      panelError: '',
    });
    return session;
  }

  private async receiveHistory({ accessToken }: Session, invitation: QrInvitation): Promise<void> {
    const transport = this.services.createTransport(invitation.userId);
    // Still there: once it is emptied, the attempt is over and `run` doesn't come here.
    const { id } = this.request!;
    const transferId = await this.askForHistory(transport, invitation, id, accessToken);
    if (!transferId) return;
    while (!this.isOver) {
      try {
        this.token();
        if (await transport.loginHistoryReady(transferId)) {
          // The history is already here, so a lost acknowledgement must not hold the user up.
          await transport.acknowledgeLogin(id).catch(() => {});
          this.succeed(accessToken);
          return;
        }
        // Looked at only after the question, so a history that comes at the last moment still
        // counts.
        if (Date.parse(invitation.expiresAt) <= this.now()) {
          this.change({ panelStatus: '', panelError: TRANSFER_EXPIRED, historyFailed: true });
          return;
        }
      } catch (error) {
        if (this.isOver || this.endsSession(error)) return;
        if (errorText(error) === HISTORY_DECLINED) {
          this.change({ panelStatus: '', panelError: TRANSFER_FAILED, historyFailed: true });
          return;
        }
        this.change({ panelError: HISTORY_LATE, historyFailed: true });
      }
      await this.wait(POLL_MS);
    }
  }

  /** Returns the transfer's id, unless there is nothing to wait for. */
  private async askForHistory(
    transport: LoginTransport,
    invitation: QrInvitation,
    id: string,
    accessToken: string,
  ): Promise<string | undefined> {
    while (!this.isOver) {
      try {
        // A transfer would shut the chats of a device that has its history.
        if (await transport.hasTrustedLocalHistory()) {
          // A failure here, unlike in `receiveHistory`, isn't passed over: it goes to the catch
          // below, and after a network error the whole round is repeated.
          await transport.acknowledgeLogin(id);
          this.succeed(accessToken);
          return undefined;
        }
        if (this.isOver) return undefined;
        this.token();
        const transfer = await transport.createTransfer(JSON.stringify(invitation), id);
        this.change({ panelStatus: CONFIRMED, panelError: '', historyFailed: false });
        return transfer.id;
      } catch (error) {
        if (this.isOver || this.endsSession(error)) return undefined;
        const panelError = errorText(error).includes(accountResetElsewhere)
          ? RESET_ELSEWHERE
          : TRANSFER_FAILED;
        this.change({ panelStatus: '', panelError, historyFailed: true });
        // Only a network failure is worth another round, and only while the invitation is valid.
        if (!isCryptoNetworkError(error) || Date.parse(invitation.expiresAt) <= this.now()) return undefined;
      }
      await this.wait(POLL_AFTER_FAILURE_MS);
    }
    return undefined;
  }

  private succeed(accessToken: string): void {
    if (this.isOver) return;
    try {
      // The user may have signed out or changed the account while the history was on its way.
      this.token();
    } catch (error) {
      this.endsSession(error);
      return;
    }
    // Done before the callback, so that stopping afterwards, as when the panel goes away, neither
    // cancels nor writes anything.
    this.isOver = true;
    this.request = null;
    this.wake();
    void this.onAuthSuccess(accessToken);
  }
}

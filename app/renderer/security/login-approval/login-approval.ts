/*
 * Lets a phone approve or refuse the sign-in of a computer whose QR text it has read. `inspect`
 * fetches the request with its comparison code and starts a countdown, `approve` sends the consent
 * and leaves `handOver` looking every two seconds until the transfer of the history has ended, and
 * `decline` refuses. Their progress goes into one store for the page to draw. The request object
 * held there also tells running work what it is about: when it is replaced, late answers are
 * dropped.
 */
import { createStore } from 'zustand/vanilla';
import { serverNow } from '../../core/server-clock';
import { loginEnvelopeCode, type QrLoginRequest } from '../../e2ee/devices/qr-login';
import type { QrLoginTransport } from '../../e2ee/qr-login-transport';
import { errorText } from '../../e2ee/transport-errors';

const CHECK_MS = 2_000;

const HANDING_OVER = 'Подключение разрешено. Передаём переписку. Оставьте Nadri открытой.';
const CONNECTED = 'Компьютер подключён. Зашифрованная переписка доступна. Вы остались в своём аккаунте.';
const CANCELLED = 'Запрос отменён. Новое приложение не подключено. Вы остались в своём аккаунте.';
const DECLINED = 'Вы отказались от подключения. Компьютер не подключён.';
const DECLINE_FAILED =
  'Не удалось передать отказ. Повторите попытку; без вашего подтверждения подключение невозможно.';
const NOT_HANDED_OVER =
  'Переписка ещё не передана. Держите Nadri на обоих устройствах открытой; повторяем попытку.';
const APPROVAL_FAILED =
  'Не удалось подтвердить вход. Возможно, QR истёк или был отменён. Проверьте соединение и попробуйте снова.';
/**
 * The keys are looked for inside the error's text, so a code within a longer message still finds
 * its sentence.
 */
const APPROVAL_REFUSALS = {
  SECURITY_QR_TRUST_REQUIRED:
    'У этой копии Nadri нет подтверждённого доступа к истории. Подключите её с доверенного устройства и затем повторите вход по QR.',
  SECURITY_QR_INVITATION_ACTIVE:
    'Другое подключение по QR ещё открыто. Завершите или отмените его в настройках безопасности.',
};

interface LoginApprovalState {
  readonly request: QrLoginRequest | null;
  /** The computer shows the same one. */
  readonly code: string;
  readonly secondsLeft: number;
  readonly isApproved: boolean;
  readonly isDone: boolean;
  readonly busy: boolean;
  readonly status: string;
  readonly error: string;
}

/**
 * `setState` merges, so a reset clears only the fields named here; each field of the state has to
 * appear.
 */
const NOTHING_SCANNED: LoginApprovalState = {
  request: null,
  code: '',
  secondsLeft: 0,
  isApproved: false,
  isDone: false,
  busy: false,
  status: '',
  error: '',
};

type ApprovalTransport = Pick<
  QrLoginTransport,
  'inspectLogin' | 'approveLogin' | 'declineLogin' | 'phoneLoginStatus' | 'advanceLogin' | 'finishPhoneLogin'
>;

function secondsLeft({ expiresAt }: QrLoginRequest): number {
  // Rounded up, so 1,400 ms left show as 2, and 0 appears only once the time has really run out.
  // The service's clock counts, since the phone's own may be wrong.
  return Math.max(0, Math.ceil((Date.parse(expiresAt) - serverNow()) / 1000));
}

/** On a phone: lets the computer in whose code was scanned, and gives it the history. */
export class LoginApproval {
  readonly state = createStore<LoginApprovalState>(() => NOTHING_SCANNED);
  /** Rises when what is being looked up is no longer wanted. */
  private resets = 0;
  private countdown: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly transport: ApprovalTransport) {}

  /** Forgets the computer. `DeviceTrust` asks the user about one that was let in but still lacks the history. */
  readonly reset = (): void => {
    // An `inspect` still waiting finds the number changed and drops its answer; a running
    // `handOver` ends because its request is gone from the state.
    this.resets += 1;
    clearInterval(this.countdown);
    this.state.setState(NOTHING_SCANNED);
  };

  private isAbout(request: QrLoginRequest): boolean {
    return this.state.getState().request === request;
  }

  /** Fails for anything but the code of a computer that waits. */
  readonly inspect = async (qrText: string): Promise<void> => {
    const { resets } = this;
    this.state.setState({ busy: true, error: '', status: '' });
    try {
      const request = await this.transport.inspectLogin(qrText);
      if (request.status !== 'pending' || secondsLeft(request) === 0) throw new Error('QR_EXPIRED');
      const code = await loginEnvelopeCode(request);
      if (resets !== this.resets) return;
      // The first value is set here because the interval's first tick comes a second later.
      this.state.setState({ request, code, secondsLeft: secondsLeft(request) });
      this.countdown = setInterval(() => this.state.setState({ secondsLeft: secondsLeft(request) }), 1000);
    } finally {
      this.state.setState({ busy: false });
    }
  };

  /** The user has compared the codes. */
  async approve(): Promise<void> {
    const { request, busy } = this.state.getState();
    if (!request || busy) return;
    this.state.setState({ busy: true, error: '' });
    try {
      await this.transport.approveLogin(request);
      if (!this.isAbout(request)) return;
      clearInterval(this.countdown);
      this.state.setState({ isApproved: true, status: HANDING_OVER });
      // Not awaited: the loop can last for minutes, while `busy` should fall as soon as the
      // consent has arrived.
      void this.handOver(request);
    } catch (error) {
      const text = errorText(error);
      const [, refusal] = Object.entries(APPROVAL_REFUSALS).find(([code]) => text.includes(code)) ?? [];
      this.state.setState({ error: refusal ?? APPROVAL_FAILED });
    } finally {
      this.state.setState({ busy: false });
    }
  }

  async decline(): Promise<void> {
    const { request, busy } = this.state.getState();
    if (!request || busy) return;
    this.state.setState({ busy: true, error: '' });
    try {
      await this.transport.declineLogin(request);
      // `reset` empties the status, so the message has to be written after it.
      this.reset();
      this.state.setState({ status: DECLINED });
    } catch {
      this.state.setState({ busy: false, error: DECLINE_FAILED });
    }
  }

  private async handOver(request: QrLoginRequest): Promise<void> {
    while (this.isAbout(request)) {
      try {
        const result = await this.checkHandOver(request);
        if (!this.isAbout(request)) return;
        if (result) {
          this.state.setState({ isDone: true, status: result, error: '' });
          return;
        }
        this.state.setState({ error: '' });
      } catch {
        if (this.isAbout(request)) this.state.setState({ error: NOT_HANDED_OVER });
      }
      await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
    }
  }

  /** Returns how it has ended, if it has. */
  private async checkHandOver({ id }: QrLoginRequest): Promise<string | null> {
    // A failed question counts as an unknown state, so `advanceLogin` is still tried.
    const status = await this.transport.phoneLoginStatus(id).then(
      (answer) => answer.status,
      () => null,
    );
    const isCancelled = status === 'cancelled' || status === 'declined';
    // `advanceLogin` runs only while the login has neither ended nor completed. If it gives false
    // then, the result is null and `handOver` looks again after two seconds.
    if (!isCancelled && status !== 'completed' && !(await this.transport.advanceLogin())) return null;
    // If this fails, no result is returned, and the next round goes through all the steps again.
    await this.transport.finishPhoneLogin(id);
    return isCancelled ? CANCELLED : CONNECTED;
  }
}

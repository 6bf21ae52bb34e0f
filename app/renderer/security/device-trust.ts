import { createStore } from 'zustand/vanilla';
import type { AccountPart } from '../core/account-part';
import type { PageSignals } from '../core/page-signals';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import { isRequestActive, type TransferRequest } from '../e2ee/devices/transfer-request';
import type { QrLoginTransport } from '../e2ee/qr-login-transport';
import { errorText, isCryptoNetworkError } from '../e2ee/transport-errors';
import type { PlatformAdapter } from '../platform/platform';
import { formatTransferCode } from './transfer-code';
import {
  ACTION_FAILED,
  type PassServices,
  type PassTransport,
  RESET_DONE,
  TrustPass,
  TrustRun,
} from './trust-pass';
import { admitted, connected, type DeviceTrustState, initialState, letIn } from './trust-state';

const PASS_MS = 15_000;
/** While somebody sits before two computers and waits for them to agree. */
const CONNECTING_PASS_MS = 3000;
/** For a window that nobody looks at. */
const HIDDEN_PASS_MS = 55_000;

const NOTIFICATION = {
  title: 'Nadri',
  body: 'Новое устройство просит доступ к зашифрованной переписке. Откройте Nadri для проверки запроса.',
  kind: 'message',
} as const;

const RESET_GOES_ON =
  'Связь прервалась. Новые ключи подключатся сами, как только она появится: отменить это уже нельзя.';
const RESET_DISABLED =
  'Вход с новыми ключами пока не включён. Используйте сохранённый код или доверенное приложение.';

type TrustTransport = PassTransport &
  Pick<
    QrLoginTransport,
    | 'withAccountSnapshot'
    | 'accountResetAvailability'
    | 'createTransfer'
    | 'decide'
    | 'revokeDevice'
    | 'confirmSaved'
    | 'prepareAccountReset'
    | 'completeAccountReset'
    | 'hasTrustedLocalHistory'
    | 'startAnew'
  >;

export interface DeviceTrustServices extends PassServices {
  /** One holds the notes of one thing at a time. */
  createTransport(): TrustTransport;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly platform: Pick<
    PlatformAdapter,
    'copyText' | 'showNotification' | 'onCloseRequested' | 'saveRecoveryFile' | 'setRecoveryScreenActive'
  >;
  readonly signals: Pick<PageSignals, 'isOnline' | 'isHidden'>;
  reloadPage(): void;
}

type Succeed = (change: Partial<DeviceTrustState>) => boolean;

/**
 * This installation's place among the account's trusted devices: brings it in, lets others in, and looks after keys,
 * groups and backup. The dialogs are views of it.
 */
export class DeviceTrust implements AccountPart {
  readonly state = createStore<DeviceTrustState>(() => initialState);
  private run = new TrustRun();
  private passRunning = false;
  private nextPass: ReturnType<typeof setTimeout> | undefined;
  /** On the monotonic clock. */
  private lastPassAt = 0;
  /** Rises with each action that may have changed something: what a pass has read before is out of date then. */
  private actions = 0;
  /** Rises with each event: a pass under way may have read too early for it. */
  private news = 0;
  private availabilityRequests = 0;

  private readonly passTransport: TrustTransport;
  private readonly actionTransport: TrustTransport;

  constructor(private readonly services: DeviceTrustServices) {
    this.passTransport = services.createTransport();
    this.actionTransport = services.createTransport();
  }

  start(): () => void {
    const run = new TrustRun();
    this.run = run;
    const pass = () => this.lookNow();
    const timer = setInterval(() => {
      const isRecent = performance.now() - this.lastPassAt < HIDDEN_PASS_MS;
      if (!this.services.signals.isHidden() || !isRecent) void this.maintainTrust();
    }, PASS_MS);
    window.addEventListener('online', pass);
    const stops = [
      subscribeRealtime(this.services.realtime, {
        'crypto:device-transfer': () => {
          void this.services.platform.showNotification(NOTIFICATION);
          pass();
        },
        // Events may have been missed.
        'realtime:ready': pass,
      }),
      this.guardRecoverySet(),
      this.state.subscribe((state, before) => {
        if (state.connectOpen !== before.connectOpen) void this.askForReset();
      }),
    ];
    void this.askForReset();
    pass();
    return () => {
      run.isOver = true;
      clearInterval(timer);
      clearTimeout(this.nextPass);
      window.removeEventListener('online', pass);
      // The recovery set and what was typed must not stay behind.
      this.state.setState(initialState, true);
      for (const stop of stops) stop();
    };
  }

  /** While the set is on the screen, nothing closes the window without asking. */
  private guardRecoverySet(): () => void {
    const { platform } = this.services;
    const holdPage = (event: BeforeUnloadEvent) => event.preventDefault();
    let release = () => {};
    const follow = ({ recoverySet }: DeviceTrustState, before?: DeviceTrustState) => {
      if (!!recoverySet === !!before?.recoverySet) return;
      release();
      release = () => {};
      platform.setRecoveryScreenActive?.(!!recoverySet);
      if (!recoverySet) return;
      window.addEventListener('beforeunload', holdPage);
      const unsubscribe = platform.onCloseRequested(() => this.change({ saveConfirmOpen: true }));
      release = () => {
        window.removeEventListener('beforeunload', holdPage);
        unsubscribe();
      };
    };
    const unsubscribe = this.state.subscribe(follow);
    return () => {
      unsubscribe();
      release();
    };
  }

  private change(change: Partial<DeviceTrustState>): void {
    this.state.setState(change);
  }

  private async askForReset(): Promise<void> {
    const { run } = this;
    const request = ++this.availabilityRequests;
    const answer = await this.actionTransport.accountResetAvailability().catch(() => null);
    if (run.isOver || request !== this.availabilityRequests) return;
    this.change({ accountResetAvailable: answer?.enabled === true });
  }

  // The pass

  /** Something has happened: the next pass looks through everything again, and begins at once. */
  private lookNow(): void {
    this.news += 1;
    this.run.settled = undefined;
    void this.maintainTrust();
  }

  private async maintainTrust(): Promise<void> {
    const { services, run, actions, news, passTransport } = this;
    if (this.passRunning || run.isOver || !services.signals.isOnline()) return;
    this.passRunning = true;
    this.lastPassAt = performance.now();
    const isLatest = () => actions === this.actions;
    const hasNews = () => news !== this.news;
    const pass = new TrustPass(services, passTransport, this.state, run, isLatest, hasNews);
    try {
      await passTransport.withAccountSnapshot(() => pass.perform());
    } catch (error) {
      if (!run.isOver) console.warn('[device-trust] the pass ends early', this.codeOf(error));
    }
    this.passRunning = false;
    if (!run.isOver && this.isConnecting()) {
      clearTimeout(this.nextPass);
      this.nextPass = setTimeout(() => void this.maintainTrust(), CONNECTING_PASS_MS);
    }
    // What an action or another sign-in has begun should not wait for the clock.
    if (run !== this.run || news !== this.news || (!run.isOver && !pass.isCurrent)) this.lookNow();
  }

  private isConnecting(): boolean {
    const { outgoingRequest, transferPreparing, transferCode } = this.state.getState();
    return isRequestActive(outgoingRequest) || transferPreparing || !!transferCode;
  }

  // What the dialogs do

  /** Runs what a button is for; the dialogs show that it runs, and its failure. */
  private async act(work: (succeed: Succeed) => Promise<void>) {
    const { run } = this;
    if (run.isOver || this.state.getState().busy) return;
    this.change({ busy: true, actionError: '' });
    try {
      await work((change) => this.succeed(change, run));
    } catch (error) {
      console.error('[recovery-action]', this.codeOf(error));
      if (run.isOver) return;
      const text = errorText(error);
      if (text.includes('ACCOUNT_RESET_DISABLED')) {
        this.change({ accountResetAvailable: false, actionError: RESET_DISABLED });
      } else {
        const resetProofExpired = text.includes('ACCOUNT_PROOF_EXPIRED') || text.includes('ROSTER_CHANGED');
        const actionError = text === RESET_GOES_ON ? text : ACTION_FAILED;
        this.change({ resetProofExpired, actionError });
        // A pass or another tab has given the reset up: the password is asked for again.
        if (text === 'Account confirmation required') this.change({ resetChallengeReady: false });
      }
    }
    if (run.isOver) return;
    this.change({ busy: false });
    if (!this.state.getState().actionError) return;
    // What failed may have reached the service all the same.
    this.actions += 1;
    this.lookNow();
  }

  /** The text of an error may hold more than a log should. */
  private codeOf(error: unknown): string {
    return /SECURITY_[A-Z_]+/.exec(errorText(error))?.[0] ?? 'operation_failed';
  }

  /** False when the user has gone. */
  private succeed(change: Partial<DeviceTrustState>, run = this.run): boolean {
    if (run.isOver) return false;
    this.actions += 1;
    this.change(change);
    this.lookNow();
    return true;
  }

  /** This device has its history, in whichever way. */
  private connect(succeed: Succeed, statusNote = ''): void {
    this.run.isInitialized = false;
    if (succeed({ ...connected, statusNote })) this.services.historyChanged();
  }

  /**
   * The user may answer in the same moment in which another device lets this one in, or the history comes: then the answer
   * counts no more.
   */
  private async isAdmittedSince(succeed: Succeed): Promise<boolean> {
    const { needsTrust, deviceTrusted } = this.state.getState();
    if (!needsTrust || !(await this.actionTransport.ownPlace()).isActive) return false;
    const { pending, restored } = await this.services.store.transfer_pending();
    if (!pending || restored) {
      this.connect(succeed);
      return true;
    }
    // Its user has turned away from a history that doesn't come.
    if (deviceTrusted) return false;
    this.run.dismissedRequestId = '';
    succeed(admitted);
    return true;
  }

  readonly open = (): void => this.change({ connectOpen: true, actionError: '' });
  readonly closeConnect = (): void => this.change({ connectOpen: false });

  chooseMethod(connectMethod: DeviceTrustState['connectMethod']): void {
    this.change({ connectMethod, actionError: '' });
  }

  copy(text: string, statusNote = ''): Promise<void> {
    return this.act(async () => {
      await this.services.platform.copyText(text);
      this.change({ statusNote });
    });
  }

  // Recovery set

  /** In a browser the page downloads the file itself. */
  saveRecoverySet(download: (set: string) => void): Promise<void> {
    return this.act(async () => {
      const { recoverySet } = this.state.getState();
      const { platform } = this.services;
      if (!platform.saveRecoveryFile) {
        download(recoverySet);
        this.change({ statusNote: 'Файл отправлен на скачивание.' });
      } else if ((await platform.saveRecoveryFile(recoverySet)).saved) {
        this.change({ statusNote: 'Файл сохранён.' });
      }
    });
  }

  askWhetherSaved(saveConfirmOpen: boolean): void {
    this.change({ saveConfirmOpen, actionError: '' });
  }

  confirmSaved(): Promise<void> {
    return this.act(async (succeed) => {
      const transport = this.actionTransport;
      // The set opens the backup that was accepted before it was shown, so a failure now is no reason to hold the user.
      if (this.state.getState().deviceTrusted) {
        await transport.flush().catch(() => this.change({ backupProblem: 'waiting' }));
      }
      await transport.confirmSaved();
      succeed({ recoverySet: '', saveConfirmOpen: false, statusNote: '' });
    });
  }

  askToRevoke(revokeOpen: boolean): void {
    this.change({ revokeOpen, actionError: '' });
  }

  revokeThisDevice(): Promise<void> {
    return this.act(async (succeed) => {
      const transport = this.actionTransport;
      await transport.revokeDevice((await transport.ownPlace()).id);
      succeed({ deviceTrusted: false, needsTrust: true, revokeOpen: false });
    });
  }

  // Restore

  typeRecovery(recoveryInput: string): void {
    this.change({ recoveryInput, actionError: '' });
  }

  askToRestore(restoreConfirmOpen: boolean): void {
    this.change({ restoreConfirmOpen, actionError: '' });
  }

  restore(): Promise<void> {
    return this.act(async (succeed) => {
      // A pass may have closed the question while the user pressed the button.
      if (!this.state.getState().restoreConfirmOpen) return;
      try {
        if (await this.isAdmittedSince(succeed)) return;
        await this.actionTransport.restore(this.state.getState().recoveryInput);
      } catch (error) {
        const { pending } = await this.services.store.restore_pending();
        if (!isCryptoNetworkError(error) || !pending?.operationId) throw error;
        // It is signed and can't be taken back: the passes send it until the service has it.
        succeed({ restoreConfirmOpen: false, connectOpen: false, openRestore: 'goes on' });
        return;
      }
      this.connect(succeed);
    });
  }

  // Account reset

  askToReset(accountResetOpen: boolean): void {
    this.change({ accountResetOpen, actionError: '' });
  }

  prepareAccountReset(password: string): Promise<void> {
    return this.act(async (succeed) => {
      await this.actionTransport.prepareAccountReset(password);
      this.run.isResetOffered = true;
      succeed({ resetChallengeReady: true });
    });
  }

  completeAccountReset(): Promise<void> {
    return this.act(async (succeed) => {
      if (!this.state.getState().accountResetOpen) return;
      try {
        if (await this.isAdmittedSince(succeed)) return;
        await this.actionTransport.completeAccountReset();
      } catch (error) {
        if (!isCryptoNetworkError(error)) throw error;
        const { pending } = await this.services.store.account_reset_status();
        // Like a restore: it is signed, and the passes send it until the service has it.
        throw pending?.body ? new Error(RESET_GOES_ON) : error;
      }
      this.connect(succeed, RESET_DONE);
    });
  }

  restartAccountReset(): Promise<void> {
    return this.act(async (succeed) => {
      await this.actionTransport.restartAccountReset();
      succeed({ resetChallengeReady: false, resetProofExpired: false });
    });
  }

  /** The account was reset on another device, and the user gives up the chats that are stored here. */
  startAnew(): Promise<void> {
    return this.act(async (succeed) => {
      await this.actionTransport.startAnew();
      // Nothing of the chats stays on the screen. The new page asks how to connect this device.
      if (succeed({ resetElsewhere: false, connectOpen: false })) this.services.reloadPage();
    });
  }

  // This device asks

  sendRequest(): Promise<void> {
    return this.act(async (succeed) => {
      const transport = this.actionTransport;
      // On a device that has its history a request would close its own chats until somebody decides on it.
      if (await transport.hasTrustedLocalHistory()) {
        this.connect(succeed);
        return;
      }
      const outgoingRequest = await transport.createTransfer();
      const outgoingCode = await transport.fingerprint(outgoingRequest);
      this.run.dismissedRequestId = '';
      succeed({ outgoingRequest, outgoingCode, outgoingViaQr: false });
    });
  }

  /** Back to the methods, away from a request that has ended or doesn't go on. */
  dismissRequest(): void {
    const { outgoingRequest, connectMethod } = this.state.getState();
    this.run.dismissedRequestId = outgoingRequest?.id ?? '';
    this.change({
      outgoingRequest: null,
      connectMethod: connectMethod === 'recovery' ? 'qr' : connectMethod,
      actionError: '',
    });
  }

  receiveHistory(enteredTransferCode: string): Promise<void> {
    return this.act(async (succeed) => {
      const answer = await this.actionTransport.consumeTransfer(formatTransferCode(enteredTransferCode));
      if ('completed' in answer) this.connect(succeed);
      else succeed({ outgoingRequest: answer });
    });
  }

  /** The QR panel has brought the history. */
  readonly historyReceived = async (): Promise<void> => {
    this.connect((change) => this.succeed(change));
  };

  // Another device asks

  typeRequestCode(enteredRequestCode: string): void {
    this.change({ enteredRequestCode, codeMismatch: false });
  }

  /** Until the next pass. */
  readonly postponeRequest = (): void => this.change({ incomingRequest: null });

  acceptRequest(): Promise<void> {
    return this.act(async (succeed) => {
      const { incomingRequest, incomingViaQr, enteredRequestCode } = this.state.getState();
      if (!incomingRequest) return;
      const code = formatTransferCode(enteredRequestCode);
      const request = incomingViaQr ? incomingRequest : await this.requestWith(code);
      if (!request) {
        this.change({ codeMismatch: true });
        return;
      }
      await this.actionTransport.decide(request, true, code, incomingViaQr);
      this.run.acceptedId = request.id;
      succeed(letIn(incomingViaQr));
    });
  }

  /** The code may be that of another computer that asks at the same time. */
  private async requestWith(code: string): Promise<TransferRequest | undefined> {
    const { incomingRequest, incomingCode } = this.state.getState();
    if (incomingRequest && code === formatTransferCode(incomingCode)) return incomingRequest;
    const transport = this.actionTransport;
    for (const request of await transport.pending()) {
      if (request.status === 'pending' && code === (await transport.fingerprint(request))) return request;
    }
    return undefined;
  }

  declineRequest(): Promise<void> {
    return this.act(async (succeed) => {
      const { incomingRequest, incomingViaQr } = this.state.getState();
      if (!incomingRequest) return;
      await this.actionTransport.decide(incomingRequest, false, undefined, incomingViaQr);
      succeed({ incomingRequest: null, enteredRequestCode: '' });
    });
  }

  readonly closeTransferCode = (): void => this.change({ transferPreparing: false, transferCode: '' });
}

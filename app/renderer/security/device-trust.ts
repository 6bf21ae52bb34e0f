import type { StoreOperations } from '@nadri/shared/e2ee/store/store-operations';
import { createStore } from 'zustand/vanilla';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import type { TransferRequest } from '../e2ee/devices/transfer-request';
import type { QrLoginTransport } from '../e2ee/qr-login-transport';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../e2ee/transport-errors';
import type { PlatformAdapter } from '../platform/platform';
import { formatTransferCode, normalizeTransferCode } from './transfer-code';

const PASS_MS = 15_000;
/** While somebody sits before two computers and waits for them to agree. */
const CONNECTING_PASS_MS = 3000;

const NOTIFICATION = {
  title: 'Nadri',
  body: 'Новое устройство просит доступ к зашифрованной переписке. Откройте Nadri для проверки запроса.',
  kind: 'message',
} as const;

const ACTION_FAILED = 'Не удалось завершить действие. Проверьте подключение и повторите.';
const RESET_DISABLED =
  'Вход с новыми ключами пока не включён. Используйте сохранённый код или доверенное приложение.';
const HANDOVER_PARTIAL =
  'Подготовлена доступная сохранённая история. Подключение отдельных защищённых групп продолжится после обновления их ключей.';
const HANDOVER_STOPPED =
  'Перенос остановлен проверкой безопасности. Проверьте защитные номера участников в соответствующих чатах. Прежняя история сохранена.';
const HANDOVER_LATER =
  'Перенос истории ещё не готов. Откройте Nadri на остальных доверенных устройствах и проверьте подключение: подготовка повторится автоматически. Если срок запроса истечёт, начните новый перенос на новом устройстве.';

export interface DeviceTrustState {
  /** A new recovery set, until the user has confirmed that it is saved. */
  readonly recoverySet: string;
  /** This device must be confirmed before it can read protected chats. */
  readonly needsTrust: boolean;
  /** The account's roster lists this device as active. */
  readonly deviceTrusted: boolean;
  readonly connectOpen: boolean;
  readonly connectMethod: 'qr' | 'codes' | 'recovery';
  readonly revokeOpen: boolean;
  readonly saveConfirmOpen: boolean;

  readonly recoveryInput: string;
  readonly restoreConfirmOpen: boolean;
  readonly accountResetAvailable: boolean;
  readonly accountResetOpen: boolean;
  /** The service has accepted the password; the loss of the history is still to be confirmed. */
  readonly resetChallengeReady: boolean;
  readonly resetProofExpired: boolean;

  /** This device's own request. */
  readonly outgoingRequest: TransferRequest | null;
  readonly outgoingViaQr: boolean;
  /** What the outgoing request's code is compared with. */
  readonly outgoingCode: string;
  /** Another device's request that waits for this user. */
  readonly incomingRequest: TransferRequest | null;
  readonly incomingViaQr: boolean;
  readonly incomingCode: string;
  readonly enteredRequestCode: string;
  readonly codeMismatch: boolean;
  readonly transferPreparing: boolean;
  readonly transferCode: string;
  readonly transferNote: string;

  readonly busy: boolean;
  readonly actionError: string;
  readonly statusNote: string;
  readonly waitingMessages: readonly string[];
  readonly backupWarning: boolean;
}

const initialState: DeviceTrustState = {
  recoverySet: '',
  needsTrust: false,
  deviceTrusted: false,
  connectOpen: false,
  connectMethod: 'qr',
  revokeOpen: false,
  saveConfirmOpen: false,
  recoveryInput: '',
  restoreConfirmOpen: false,
  accountResetAvailable: false,
  accountResetOpen: false,
  resetChallengeReady: false,
  resetProofExpired: false,
  outgoingRequest: null,
  outgoingViaQr: false,
  outgoingCode: '',
  incomingRequest: null,
  incomingViaQr: false,
  incomingCode: '',
  enteredRequestCode: '',
  codeMismatch: false,
  transferPreparing: false,
  transferCode: '',
  transferNote: '',
  busy: false,
  actionError: '',
  statusNote: '',
  waitingMessages: [],
  backupWarning: false,
};

/** What closes once this device can read the account's history. */
const connected: Partial<DeviceTrustState> = {
  connectOpen: false,
  needsTrust: false,
  outgoingRequest: null,
  statusNote: '',
};

const restoreOver: Partial<DeviceTrustState> = {
  recoveryInput: '',
  restoreConfirmOpen: false,
  actionError: '',
};

const resetOver: Partial<DeviceTrustState> = {
  accountResetOpen: false,
  resetChallengeReady: false,
  actionError: '',
};

type TrustTransport = Pick<
  QrLoginTransport,
  | 'identity'
  | 'accountResetAvailability'
  | 'initialize'
  | 'restore'
  | 'ownPlace'
  | 'nameCurrentDevice'
  | 'consumeTransfer'
  | 'fingerprint'
  | 'ensureRecoveryKey'
  | 'ensureKeyPackage'
  | 'pending'
  | 'matchesQr'
  | 'maintainGroups'
  | 'joinAvailableWelcomes'
  | 'finishAccepted'
  | 'flush'
  | 'historyRevision'
  | 'createTransfer'
  | 'decide'
  | 'revokeDevice'
  | 'confirmSaved'
  | 'prepareAccountReset'
  | 'completeAccountReset'
  | 'restartAccountReset'
  | 'hasTrustedLocalHistory'
>;

export interface DeviceTrustServices {
  /** One holds the notes of one thing at a time. */
  createTransport(): TrustTransport;
  readonly store: Pick<
    StoreOperations,
    'account_reset_status' | 'restore_pending' | 'transfer_pending' | 'transfer_discard' | 'recovery_status'
  >;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly platform: Pick<
    PlatformAdapter,
    'copyText' | 'showNotification' | 'onCloseRequested' | 'saveRecoveryFile' | 'setRecoveryScreenActive'
  >;
  isOnline(): boolean;
  /** Resolves when the user's own work in protected chats rests, or when it is over. */
  quiet(isOver: () => boolean): Promise<void>;
  /** More of the protected history may have become readable. */
  historyChanged(): void;
}

/** From a start of the part to its stop. */
interface Life {
  isOver: boolean;
}

export const isRequestActive = (request: TransferRequest | null): boolean =>
  request?.status === 'pending' || request?.status === 'accepted';

const isRequestOver = ({ status }: TransferRequest) => status === 'declined' || status === 'expired';

/**
 * This installation's place among the account's trusted devices: brings it in, lets others in, and looks after keys,
 * groups and backup. The dialogs are views of it.
 */
export class DeviceTrust implements AccountPart {
  readonly state = createStore<DeviceTrustState>(() => initialState);
  private life: Life = { isOver: true };
  private passRunning = false;
  private nextPass: ReturnType<typeof setTimeout> | undefined;
  /** Rises with each action that may have changed something: what a pass has read before is out of date then. */
  private actions = 0;
  private initialized = false;
  private deviceNamed = false;
  private resetPrompted = false;
  /** The connection opens with the request that was under way before, once it has been read. */
  private opensOwnRequest = false;
  private lastIncomingId = '';
  /** The ended request that the user has turned away from. */
  private putAsideId = '';
  private availabilityRequests = 0;

  private readonly passTransport: TrustTransport;
  private readonly actionTransport: TrustTransport;

  constructor(private readonly services: DeviceTrustServices) {
    this.passTransport = services.createTransport();
    this.actionTransport = services.createTransport();
  }

  start(): () => void {
    const life: Life = { isOver: false };
    this.life = life;
    const pass = () => void this.maintainTrust();
    const timer = setInterval(pass, PASS_MS);
    window.addEventListener('online', pass);
    const stops = [
      subscribeRealtime(this.services.realtime, {
        'crypto:device-transfer': () => {
          void this.services.platform.showNotification(NOTIFICATION);
          pass();
        },
      }),
      this.guardRecoverySet(),
      this.state.subscribe((state, before) => {
        if (state.connectOpen !== before.connectOpen) void this.askForReset();
      }),
    ];
    void this.askForReset();
    pass();
    return () => {
      life.isOver = true;
      clearInterval(timer);
      clearTimeout(this.nextPass);
      window.removeEventListener('online', pass);
      // The recovery set and what was typed must not stay behind.
      this.state.setState(initialState, true);
      for (const stop of stops) stop();
      this.initialized = false;
      this.resetPrompted = false;
      this.opensOwnRequest = false;
      this.lastIncomingId = '';
      this.putAsideId = '';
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
    const { life } = this;
    const request = ++this.availabilityRequests;
    const answer = await this.actionTransport.accountResetAvailability().catch(() => null);
    if (life.isOver || request !== this.availabilityRequests) return;
    this.change({ accountResetAvailable: answer?.enabled === true });
  }

  // The pass

  private async maintainTrust(): Promise<void> {
    if (this.passRunning || this.life.isOver || !this.services.isOnline()) return;
    const { life, actions } = this;
    this.passRunning = true;
    try {
      await this.pass(life, actions);
    } catch (error) {
      if (!life.isOver) console.warn('[device-trust] the pass ends early', this.codeOf(error));
    }
    this.passRunning = false;
    if (!life.isOver && this.isConnecting()) {
      clearTimeout(this.nextPass);
      this.nextPass = setTimeout(() => void this.maintainTrust(), CONNECTING_PASS_MS);
    }
    // What an action or another sign-in has begun should not wait for the clock.
    if (life !== this.life || actions !== this.actions) void this.maintainTrust();
  }

  private isConnecting(): boolean {
    const { outgoingRequest, transferPreparing, transferCode } = this.state.getState();
    return isRequestActive(outgoingRequest) || transferPreparing || !!transferCode;
  }

  private async pass(life: Life, actions: number): Promise<void> {
    const { store, historyChanged } = this.services;
    const transport = this.passTransport;
    const isOver = () => life.isOver;
    const quiet = () => this.services.quiet(isOver);
    const isCurrent = () => !life.isOver && actions === this.actions;
    const apply = (change: Partial<DeviceTrustState>) => {
      if (isCurrent()) this.change(change);
    };

    await new Promise((resolve) => setTimeout(resolve));
    await quiet();
    if (isOver()) return;

    // On a fresh installation this makes the store of the account, which answers nothing before.
    await transport.identity();
    const { pending: reset } = await store.account_reset_status();
    if (isOver()) return;
    if (reset?.body) {
      const place = await this.initialize(isCurrent);
      if (!place || isOver()) return;
      if (place === 'trusted') {
        apply({ connectOpen: false, needsTrust: false, ...resetOver });
        historyChanged();
      } else {
        // It was confirmed too late: the password is asked for again.
        apply({ resetChallengeReady: false, resetProofExpired: false });
      }
    } else if (reset?.challenge && !this.resetPrompted) {
      this.resetPrompted = true;
      apply({ resetChallengeReady: true, accountResetOpen: true });
    }
    if (!this.initialized && !(await this.initialize(isCurrent))) return;

    const { pending: restore } = await store.restore_pending();
    if (isOver()) return;
    if (restore?.operationId) await this.resumeRestore(isCurrent, isOver);
    if (isOver()) return;

    const { id: currentId, isActive: deviceTrusted } = await transport.ownPlace();
    if (isOver()) return;
    const transfer = await store.transfer_pending();
    if (isOver()) return;
    const requestId = transfer.pending?.id ?? transfer.restored;
    apply({ deviceTrusted, needsTrust: !deviceTrusted || !!requestId });
    // The answer to the revocation got lost.
    if (!deviceTrusted && this.state.getState().revokeOpen) apply({ revokeOpen: false, actionError: '' });
    if (deviceTrusted && !this.deviceNamed) {
      this.deviceNamed = await transport.nameCurrentDevice().then(
        () => true,
        () => false,
      );
      if (isOver()) return;
    }
    if (requestId) {
      apply({ outgoingViaQr: !!transfer.qr });
      const goesOn = await this.followOwnRequest(requestId, deviceTrusted, isCurrent);
      if (!goesOn && this.opensOwnRequest) apply({ connectOpen: true });
      this.opensOwnRequest = false;
      if (!goesOn || isOver()) return;
    } else {
      apply({ outgoingRequest: null });
    }
    if (!deviceTrusted) {
      apply({ incomingRequest: null, transferCode: '', transferPreparing: false, transferNote: '' });
      return;
    }

    await transport.ensureRecoveryKey();
    await transport.ensureKeyPackage();
    const requests = await transport.pending();
    if (isOver()) return;
    const accepted = requests.find(
      ({ status, authorizerDeviceId }) => status === 'accepted' && authorizerDeviceId === currentId,
    );
    const { incomingRequest, incomingViaQr } = this.state.getState();
    if (accepted && accepted.id === incomingRequest?.id) {
      // The user has let it in, and only the answer got lost.
      apply({ enteredRequestCode: '', transferPreparing: !incomingViaQr, actionError: '' });
    }
    await this.showIncoming(
      requests.find(({ status }) => status === 'pending'),
      isCurrent,
    );

    await quiet();
    if (isOver()) return;
    // New chats first: the keys of the others may take long.
    const { joined, waiting } = await transport.joinAvailableWelcomes();
    if (isOver()) return;
    if (joined.length) historyChanged();
    const groups = await transport.maintainGroups(quiet);
    if (isOver()) return;
    const messages = [...groups.waiting, ...waiting].map(({ message }) => message);
    this.change({ waitingMessages: [...new Set(messages)] });

    await this.handOver(accepted, apply);
    await quiet();
    if (isOver()) return;
    const { historyRevision } = transport;
    const failed = await transport.flush().then(
      () => false,
      () => true,
    );
    if (isOver()) return;
    this.change({ backupWarning: failed });
    if (transport.historyRevision !== historyRevision) historyChanged();
  }

  /** Undefined when the answer came too late to count; the next pass asks again. */
  private async initialize(isCurrent: () => boolean): Promise<'trusted' | 'outside' | undefined> {
    let place: 'trusted' | 'outside' = 'trusted';
    try {
      const { created, code, transferPending } = await this.passTransport.initialize();
      if (!isCurrent()) return undefined;
      if (created) this.change({ recoverySet: String(code) });
      if (transferPending) {
        place = 'outside';
        this.opensOwnRequest = true;
        this.change({ needsTrust: true });
      }
    } catch (error) {
      if (!errorText(error).includes('Trusted device approval required')) throw error;
      if (!isCurrent()) return undefined;
      place = 'outside';
      this.change({ connectOpen: true, needsTrust: true });
    }
    this.initialized = true;
    return place;
  }

  private async resumeRestore(isCurrent: () => boolean, isOver: () => boolean): Promise<void> {
    try {
      await this.passTransport.restore();
    } catch (error) {
      if (isCryptoNetworkError(error)) throw error;
      // It can't be resumed: the user may type the code again, and everything else goes on.
      return;
    }
    if (isOver()) return;
    if (isCurrent()) this.change({ ...connected, ...restoreOver });
    this.services.historyChanged();
  }

  /** Answers whether this device may go on with what only trusted ones do. */
  private async followOwnRequest(
    id: string,
    deviceTrusted: boolean,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const { store, historyChanged } = this.services;
    const transport = this.passTransport;
    const { life } = this;
    const request = await this.readOwnRequest(id);
    if (request === 'completed') {
      if (life.isOver) return false;
      // The account's recovery keys are still to be taken over.
      this.initialized = false;
      if (isCurrent()) this.succeed(connected);
      historyChanged();
      return false;
    }
    if (!request || isRequestOver(request)) {
      const { configured, confirmed } = await store.recovery_status();
      if (!isCurrent() || this.state.getState().busy) return false;
      if (deviceTrusted && configured && confirmed) {
        // This device has its history: the request would only keep it from its own chats.
        await store.transfer_discard({ id });
        if (life.isOver) return false;
        this.initialized = false;
        if (isCurrent()) this.change({ outgoingRequest: null, needsTrust: false });
        return true;
      }
    }
    if (request && this.putAsideId !== request.id) {
      const outgoingCode = await transport.fingerprint(request);
      // One that was not known here has arrived, and only the answer got lost.
      const isNew = !isRequestOver(request) && this.state.getState().outgoingRequest?.id !== request.id;
      if (isCurrent()) {
        this.change({ outgoingRequest: request, outgoingCode, ...(isNew && { actionError: '' }) });
      }
    }
    if (deviceTrusted) {
      // The device that hands the history over seals it for this key.
      await transport.ensureRecoveryKey();
      await transport.ensureKeyPackage();
    }
    return false;
  }

  /** Undefined for a request that has never reached the service. */
  private async readOwnRequest(id: string): Promise<TransferRequest | 'completed' | undefined> {
    try {
      const answer = await this.passTransport.consumeTransfer();
      return 'completed' in answer ? 'completed' : answer;
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
      const { outgoingRequest } = this.state.getState();
      return outgoingRequest?.id === id ? { ...outgoingRequest, status: 'expired' } : undefined;
    }
  }

  private async showIncoming(request: TransferRequest | undefined, isCurrent: () => boolean): Promise<void> {
    const transport = this.passTransport;
    if (!request) {
      if (isCurrent()) this.change({ incomingRequest: null });
      return;
    }
    const incomingViaQr = await transport.matchesQr(request);
    const incomingCode = await transport.fingerprint(request);
    if (!isCurrent()) return;
    if (request.id !== this.lastIncomingId) {
      this.lastIncomingId = request.id;
      this.change({ enteredRequestCode: '', codeMismatch: false, actionError: '' });
    }
    this.change({ incomingRequest: request, incomingViaQr, incomingCode });
  }

  /** Lays the history ready for a device that this one has let in. */
  private async handOver(
    request: TransferRequest | undefined,
    apply: (change: Partial<DeviceTrustState>) => void,
  ): Promise<void> {
    if (!request) {
      apply({ transferCode: '', transferNote: '', transferPreparing: false });
      return;
    }
    try {
      const { confirmationCode, waiting, qr } = await this.passTransport.finishAccepted(request);
      apply({
        transferCode: qr ? '' : confirmationCode,
        transferNote: waiting.length ? HANDOVER_PARTIAL : '',
      });
    } catch (error) {
      if (errorText(error).includes('SECURITY_')) apply({ transferNote: HANDOVER_STOPPED });
      // What is laid ready stays so.
      else if (!this.state.getState().transferCode) apply({ transferNote: HANDOVER_LATER });
    }
  }

  // What the dialogs do

  /** Runs what a button is for; the dialogs show that it runs, and its failure. */
  private async act(work: (succeed: (change: Partial<DeviceTrustState>) => boolean) => Promise<void>) {
    const { life } = this;
    if (life.isOver || this.state.getState().busy) return;
    this.change({ busy: true, actionError: '' });
    try {
      await work((change) => {
        if (life.isOver) return false;
        this.succeed(change);
        return true;
      });
    } catch (error) {
      console.error('[recovery-action]', this.codeOf(error));
      if (life.isOver) return;
      const text = errorText(error);
      if (text.includes('ACCOUNT_RESET_DISABLED')) {
        this.change({ accountResetAvailable: false, actionError: RESET_DISABLED });
      } else {
        const resetProofExpired = text.includes('ACCOUNT_PROOF_EXPIRED') || text.includes('ROSTER_CHANGED');
        this.change({ resetProofExpired, actionError: ACTION_FAILED });
      }
    }
    if (life.isOver) return;
    this.change({ busy: false });
    if (!this.state.getState().actionError) return;
    // What failed may have reached the service all the same.
    this.actions += 1;
    void this.maintainTrust();
  }

  /** The text of an error may hold more than a log should. */
  private codeOf(error: unknown): string {
    return /SECURITY_[A-Z_]+/.exec(errorText(error))?.[0] ?? 'operation_failed';
  }

  private succeed(change: Partial<DeviceTrustState>): void {
    this.actions += 1;
    this.change(change);
    void this.maintainTrust();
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
        await transport.flush().catch(() => this.change({ backupWarning: true }));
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
      await this.actionTransport.restore(this.state.getState().recoveryInput);
      this.initialized = false;
      if (succeed({ ...connected, ...restoreOver })) {
        this.services.historyChanged();
      }
    });
  }

  // Account reset

  askToReset(accountResetOpen: boolean): void {
    this.change({ accountResetOpen, actionError: '' });
  }

  prepareAccountReset(password: string): Promise<void> {
    return this.act(async (succeed) => {
      await this.actionTransport.prepareAccountReset(password);
      this.resetPrompted = true;
      succeed({ resetChallengeReady: true });
    });
  }

  completeAccountReset(): Promise<void> {
    return this.act(async (succeed) => {
      await this.actionTransport.completeAccountReset();
      this.initialized = false;
      const statusNote =
        'Доступ подтверждён. Прежняя история не восстановлена. Подключаем новые ключи для общения.';
      if (succeed({ ...connected, ...resetOver, statusNote })) {
        this.services.historyChanged();
      }
    });
  }

  restartAccountReset(): Promise<void> {
    return this.act(async (succeed) => {
      await this.actionTransport.restartAccountReset();
      succeed({ resetChallengeReady: false, resetProofExpired: false });
    });
  }

  // This device asks

  sendRequest(): Promise<void> {
    return this.act(async (succeed) => {
      const transport = this.actionTransport;
      // On a device that has its history a request would shut its own chats until it is answered.
      if (await transport.hasTrustedLocalHistory()) {
        succeed(connected);
        return;
      }
      const outgoingRequest = await transport.createTransfer();
      const outgoingCode = await transport.fingerprint(outgoingRequest);
      succeed({ outgoingRequest, outgoingCode, outgoingViaQr: false });
    });
  }

  /** Back to the methods, away from a request that has ended. */
  putRequestAside(): void {
    const { outgoingRequest, connectMethod } = this.state.getState();
    this.putAsideId = outgoingRequest?.id ?? '';
    this.change({
      outgoingRequest: null,
      connectMethod: connectMethod === 'recovery' ? 'qr' : connectMethod,
      actionError: '',
    });
  }

  receiveHistory(enteredTransferCode: string): Promise<void> {
    return this.act(async (succeed) => {
      const answer = await this.actionTransport.consumeTransfer(formatTransferCode(enteredTransferCode));
      if (!('completed' in answer)) {
        succeed({ outgoingRequest: answer });
        return;
      }
      this.initialized = false;
      if (succeed(connected)) this.services.historyChanged();
    });
  }

  /** The QR panel has brought the history. */
  readonly historyReceived = async (): Promise<void> => {
    this.initialized = false;
    this.succeed(connected);
    this.services.historyChanged();
  };

  // Another device asks

  typeRequestCode(enteredRequestCode: string): void {
    this.change({ enteredRequestCode, codeMismatch: false });
  }

  /** Until the next pass. */
  readonly postponeRequest = (): void => this.change({ incomingRequest: null });

  acceptRequest(): Promise<void> {
    return this.act(async (succeed) => {
      const state = this.state.getState();
      const { incomingRequest, incomingViaQr, enteredRequestCode, incomingCode } = state;
      if (!incomingRequest) return;
      if (
        !incomingViaQr &&
        normalizeTransferCode(enteredRequestCode) !== normalizeTransferCode(incomingCode)
      ) {
        this.change({ codeMismatch: true });
        return;
      }
      const code = formatTransferCode(enteredRequestCode);
      await this.actionTransport.decide(incomingRequest, true, code, incomingViaQr);
      succeed({ incomingRequest: null, enteredRequestCode: '', transferPreparing: !incomingViaQr });
    });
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

import type { StoreOperations } from '@nadri/shared/e2ee/store/store-operations';
import type { StoreApi } from 'zustand/vanilla';
import { isRequestActive, type TransferRequest } from '../e2ee/devices/transfer-request';
import type { QrLoginTransport } from '../e2ee/qr-login-transport';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../e2ee/transport-errors';
import { admitted, connected, type DeviceTrustState, letIn } from './trust-state';

/** The signs stand for all that the service knows. What changes here, or by the clock alone, is found within this time. */
const LONGEST_REST_MS = 5 * 60_000;
/** Groups that wait for something may be helped by what the user does elsewhere. */
const WAITING_REST_MS = 55_000;
/** How long a computer that was let in by its code is left to the screen where the user has done so. */
const APPROVAL_MS = 12_000;

const HANDOVER_PARTIAL =
  'Подготовлена доступная сохранённая история. Подключение отдельных защищённых групп продолжится после обновления их ключей.';
const HANDOVER_STOPPED =
  'Перенос остановлен проверкой безопасности. Проверьте защитные номера участников в соответствующих чатах. Прежняя история сохранена.';
const HANDOVER_LATER =
  'Перенос истории ещё не готов. Откройте Nadri на остальных доверенных устройствах и проверьте подключение: подготовка повторится автоматически. Если срок запроса истечёт, начните новый перенос на новом устройстве.';

export const ACTION_FAILED = 'Не удалось завершить действие. Проверьте подключение и повторите.';
export const RESET_DONE =
  'Доступ подтверждён. Прежняя история не восстановлена. Подключаем новые ключи для общения.';

export type PassTransport = Pick<
  QrLoginTransport,
  | 'identity'
  | 'initialize'
  | 'unsavedCode'
  | 'restore'
  | 'resumeLostGroups'
  | 'restartAccountReset'
  | 'ownPlace'
  | 'nameCurrentDevice'
  | 'consumeTransfer'
  | 'fingerprint'
  | 'ensureRecoveryKey'
  | 'ensureKeyPackage'
  | 'pending'
  | 'matchesQr'
  | 'accountSigns'
  | 'maintainGroups'
  | 'joinAvailableWelcomes'
  | 'finishAccepted'
  | 'flush'
  | 'historyRevision'
  | 'nextBackupAt'
>;

export interface PassServices {
  readonly store: Pick<
    StoreOperations,
    'account_reset_status' | 'restore_pending' | 'transfer_pending' | 'transfer_discard' | 'recovery_status'
  >;
  /** Resolves when the user's own work in protected chats rests, or when it is over. */
  quiet(isOver: () => boolean): Promise<void>;
  /** More of the protected history may have become readable. */
  historyChanged(): void;
}

/** From a start of `DeviceTrust` to its stop: what one pass leaves for the next. */
export class TrustRun {
  isOver = false;
  isInitialized = false;
  /** One that was taken out comes back as another device. */
  namedDeviceId = '';
  isResetOffered = false;
  /** After a start with a request under way, the dialog opens by itself once that has been read. */
  opensOwnRequest = false;
  lastIncomingId = '';
  /** Requests whose device has asked anew since. The service goes on listing them. */
  readonly givenUpIds = new Set<string>();
  /** The request that the user has accepted last, and whose device they sit before. */
  acceptedId = '';
  /** The request that the user has turned away from, until another device accepts it. */
  dismissedRequestId = '';
  /** After a pass that has left nothing to do: what the service said of the account then. */
  settled: { signs: string; until: number } | undefined;
  /** A request that comes with a sign-in by a scanned code, and until when nobody is asked about it again. */
  approved: { id: string; until: number } | undefined;
}

function backupProblem(failure: string): DeviceTrustState['backupProblem'] {
  if (failure.includes('RECOVERY_DEVICE_KEY_PENDING')) return 'locked';
  return failure.includes('SECURITY_') ? 'refused' : 'waiting';
}

/** Looks through everything once that this device's place in the account needs: trust, keys, groups and backup. */
export class TrustPass {
  private isSuperseded = false;
  /** When what has changed since the last backup is to go into the next one. */
  private backupDueAt = Number.POSITIVE_INFINITY;

  constructor(
    private readonly services: PassServices,
    private readonly transport: PassTransport,
    private readonly state: StoreApi<DeviceTrustState>,
    private readonly run: TrustRun,
    /** False once the user has done something that the pass may not have seen. */
    private readonly isLatest: () => boolean,
    /** Whether the next pass is to begin soon. */
    private readonly hasNews = () => false,
  ) {}

  get isOver(): boolean {
    return this.run.isOver;
  }

  /** Whether what the pass has read still counts. */
  get isCurrent(): boolean {
    return !this.isOver && !this.isSuperseded && this.isLatest();
  }

  change(change: Partial<DeviceTrustState>): void {
    if (this.isCurrent) this.set(change);
  }

  /** Most passes find everything as it was: then nobody who follows the state is called. */
  private set(change: Partial<DeviceTrustState>): void {
    const state = this.state.getState();
    const names = Object.keys(change) as (keyof DeviceTrustState)[];
    if (names.some((name) => state[name] !== change[name])) this.state.setState(change);
  }

  /** This device has its history, in whichever way. */
  private connect(statusNote = ''): void {
    // The account's recovery keys may still have to be taken over.
    this.run.isInitialized = false;
    this.change({ ...connected, statusNote });
    this.services.historyChanged();
  }

  private quiet = () => this.services.quiet(() => this.isOver);

  async perform(): Promise<void> {
    await new Promise((resolve) => setTimeout(resolve));
    await this.quiet();
    if (this.isOver) return;
    // On a fresh installation this makes the store of the account, which refuses everything before.
    await this.transport.identity();
    await this.followReset();
    if (this.isOver || (!this.run.isInitialized && !(await this.initialize()))) return;
    await this.followRestore();
    if (this.isOver) return;
    const deviceId = await this.findPlace();
    if (!deviceId || this.isOver) return;

    const signs = await this.transport.accountSigns(deviceId);
    const { settled } = this.run;
    if (settled && settled.signs === signs && performance.now() < settled.until) return;
    this.run.settled = undefined;
    const isSettled = await this.lookAfterAccount(deviceId);
    if (!isSettled || signs === undefined || !this.isCurrent) return;
    const rest = this.state.getState().waitingMessages.length ? WAITING_REST_MS : LONGEST_REST_MS;
    this.run.settled = { signs, until: Math.min(performance.now() + rest, this.backupDueAt) };
  }

  private async followReset(): Promise<void> {
    const { pending: reset } = await this.services.store.account_reset_status();
    if (this.isOver) return;
    if (reset?.body) {
      const place = await this.initialize();
      if (!place || this.isOver) return;
      if (place === 'trusted') {
        this.connect(RESET_DONE);
      } else {
        // It was confirmed too late: the password is asked for again. Nothing goes on by itself any more.
        const actionError = this.state.getState().actionError && ACTION_FAILED;
        this.change({ resetChallengeReady: false, resetProofExpired: false, actionError });
      }
    } else if (reset?.challenge && !this.run.isResetOffered) {
      const isOffered = await this.isResetLeft();
      if (this.isOver) return;
      this.run.isResetOffered = true;
      if (isOffered) this.change({ resetChallengeReady: true, accountResetOpen: true });
    }
  }

  /** Nobody is to be led into giving up a history that comes another way since, or by a password given long ago. */
  private async isResetLeft(): Promise<boolean> {
    const isForgotten = await this.transport.restartAccountReset().then(
      () => true,
      () => false,
    );
    return !isForgotten && !(await this.transport.ownPlace()).isActive;
  }

  /** Undefined when the response came too late to count; the next pass asks again. */
  private async initialize(): Promise<'trusted' | 'outside' | undefined> {
    let place: 'trusted' | 'outside' = 'trusted';
    try {
      const { created, code, transferPending } = await this.transport.initialize();
      if (!this.isCurrent) return undefined;
      if (created) this.change({ recoverySet: String(code) });
      if (transferPending) {
        place = 'outside';
        this.run.opensOwnRequest = true;
        this.change({ needsTrust: true });
      }
    } catch (error) {
      if (!errorText(error).includes('Trusted device approval required')) throw error;
      const { isResetElsewhere: resetElsewhere } = await this.transport.ownPlace();
      const recoverySet = (await this.transport.unsavedCode()) ?? '';
      if (!this.isCurrent) return undefined;
      place = 'outside';
      this.change({ recoverySet, connectOpen: !recoverySet, needsTrust: true, resetElsewhere });
    }
    this.run.isInitialized = true;
    return place;
  }

  private async followRestore(): Promise<void> {
    const { pending: restore } = await this.services.store.restore_pending();
    if (this.isOver || !restore?.operationId) return;
    // Then the history is here, and only the closing backup is missing, maybe for hours.
    const isConfirmed = restore.phase === 'imported';
    try {
      await this.transport.restore();
    } catch (error) {
      const { openRestore } = this.state.getState();
      if (isCryptoNetworkError(error)) {
        // Nothing else is to be tried meanwhile: it would end with the restore.
        if (!openRestore && !isConfirmed) this.change({ openRestore: 'goes on', connectOpen: false });
        throw error;
      }
      // It can't be resumed: the user may type the code again, and everything else goes on.
      if (openRestore) this.change({ openRestore: isConfirmed ? '' : 'ended' });
      return;
    }
    if (this.isOver) return;
    const { needsTrust, openRestore } = this.state.getState();
    if (!isConfirmed || needsTrust || openRestore) this.connect();
  }

  /** Returns this device's id when it may go on with what only trusted ones do. */
  private async findPlace(): Promise<string | undefined> {
    const place = await this.transport.ownPlace();
    const { id, isActive: deviceTrusted, isResetElsewhere: resetElsewhere } = place;
    if (this.isOver) return undefined;
    const transfer = await this.services.store.transfer_pending();
    if (this.isOver) return undefined;
    const requestId = transfer.pending?.id ?? transfer.restored;
    const needsTrust = !deviceTrusted || !!requestId;
    const before = this.state.getState();
    // An action may be about to let this device in, or fail. The next pass sees which.
    if (!before.needsTrust || !before.busy) {
      this.change({ deviceTrusted, needsTrust, resetElsewhere });
      // Another tab has brought it in, or what was reported as failed has gone through.
      if (before.needsTrust && !needsTrust) this.connect();
      else if (before.needsTrust && !before.deviceTrusted && deviceTrusted) {
        this.run.dismissedRequestId = '';
        this.change(admitted);
      }
    }
    // The response to the revocation was lost.
    if (!deviceTrusted && this.state.getState().revokeOpen)
      this.change({ revokeOpen: false, actionError: '' });
    if (deviceTrusted && this.run.namedDeviceId !== id) {
      this.run.namedDeviceId = await this.transport.nameCurrentDevice().then(
        () => id,
        () => '',
      );
      if (this.isOver) return undefined;
    }
    if (requestId) {
      this.change({ outgoingViaQr: !!transfer.qr });
      const goesOn = await this.followOwnRequest(requestId, deviceTrusted);
      if (!goesOn && this.run.opensOwnRequest) this.change({ connectOpen: true });
      this.run.opensOwnRequest = false;
      if (!goesOn) return undefined;
    } else {
      this.change({ outgoingRequest: null });
    }
    if (deviceTrusted) return id;
    this.change({
      incomingRequest: null,
      transferCode: '',
      transferPreparing: false,
      transferNote: '',
      backupProblem: '',
    });
    return undefined;
  }

  /** Returns whether this device may go on with what only trusted ones do. */
  private async followOwnRequest(id: string, deviceTrusted: boolean): Promise<boolean> {
    const { services, transport, run } = this;
    const request = await this.readOwnRequest(id);
    if (request === 'completed') {
      if (this.isOver) return false;
      this.connect();
      this.isSuperseded = true;
      return false;
    }
    if (!isRequestActive(request)) {
      const { configured } = await services.store.recovery_status();
      if (!this.isCurrent || this.state.getState().busy) return false;
      if (deviceTrusted && configured) {
        // This device has its history: the request would only keep it from its own chats.
        await services.store.transfer_discard({ id });
        if (this.isOver) return false;
        this.connect();
        return true;
      }
    }
    if (request && run.dismissedRequestId !== request.id) {
      const outgoingCode = await transport.fingerprint(request);
      // One that was not known here has arrived, and only the response was lost.
      const isNew = isRequestActive(request) && this.state.getState().outgoingRequest?.id !== request.id;
      this.change({ outgoingRequest: request, outgoingCode, ...(isNew && { actionError: '' }) });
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
      const answer = await this.transport.consumeTransfer();
      return 'completed' in answer ? 'completed' : answer;
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
      const { outgoingRequest } = this.state.getState();
      return outgoingRequest?.id === id ? { ...outgoingRequest, status: 'expired' } : undefined;
    }
  }

  /** What trusted devices do for their account. Returns whether nothing is left to be followed closely. */
  private async lookAfterAccount(deviceId: string): Promise<boolean> {
    const { transport, services } = this;
    await transport.ensureRecoveryKey();
    await transport.ensureKeyPackage();
    const requests = this.withoutGivenUp(await transport.pending());
    if (this.isOver) return false;
    const accepted = requests.filter(
      ({ status, authorizerDeviceId }) => status === 'accepted' && authorizerDeviceId === deviceId,
    );
    const { incomingRequest, incomingViaQr } = this.state.getState();
    if (incomingRequest && accepted.some(({ id }) => id === incomingRequest.id)) {
      // Only the response was lost.
      this.run.acceptedId = incomingRequest.id;
      this.change(letIn(incomingViaQr));
    }
    await this.showIncoming(requests.find(({ status }) => status === 'pending'));

    await this.quiet();
    if (this.isOver) return false;
    // New chats first: the keys of the others may take long.
    const { joined, waiting } = await transport.joinAvailableWelcomes();
    if (this.isOver) return false;
    if (joined.length) services.historyChanged();
    const { historyRevision } = transport;
    const groups = await transport.maintainGroups(this.quiet, () => accepted.length > 0 || this.hasNews());
    if (this.isOver) return false;
    // What came while the application was closed: no event tells the list of chats.
    if (transport.historyRevision !== historyRevision) services.historyChanged();
    this.showWaiting([...groups.waiting, ...waiting].map(({ message }) => message));
    await transport.resumeLostGroups().catch(() => {});

    await this.handOver(this.inTurn(accepted));
    return (await this.backUp()) && groups.isComplete && requests.length === 0;
  }

  /** The service lists the oldest first. */
  private withoutGivenUp(requests: readonly TransferRequest[]): TransferRequest[] {
    const { givenUpIds } = this.run;
    const latestIds = new Map(requests.map(({ deviceId, id }) => [deviceId, id]));
    for (const { deviceId, id } of requests) if (latestIds.get(deviceId) !== id) givenUpIds.add(id);
    return requests.filter(({ id }) => !givenUpIds.has(id));
  }

  private async showIncoming(request: TransferRequest | undefined): Promise<void> {
    if (!request) {
      this.change({ incomingRequest: null });
      return;
    }
    const incomingViaQr = await this.transport.matchesQr(request);
    if (incomingViaQr && request.qrLoginRequestId && this.isBeingAnswered(request)) return;
    const incomingCode = await this.transport.fingerprint(request);
    if (!this.isCurrent) return;
    if (request.id !== this.run.lastIncomingId) {
      this.run.lastIncomingId = request.id;
      this.change({ enteredRequestCode: '', codeMismatch: false, actionError: '' });
    }
    this.change({ incomingRequest: request, incomingViaQr, incomingCode });
  }

  private isBeingAnswered({ id }: TransferRequest): boolean {
    const now = performance.now();
    if (this.run.approved?.id !== id) this.run.approved = { id, until: now + APPROVAL_MS };
    return now < this.run.approved.until;
  }

  private showWaiting(messages: readonly string[]): void {
    const waitingMessages = [...new Set(messages)];
    const { waitingMessages: shown } = this.state.getState();
    if (waitingMessages.join('\n') !== shown.join('\n')) this.state.setState({ waitingMessages });
  }

  /** The latest first, whose user waits for it. The service lists the oldest first, which may never be opened again. */
  private inTurn(accepted: readonly TransferRequest[]): TransferRequest[] {
    const isLatest = ({ id }: TransferRequest) => id === this.run.acceptedId;
    return [...accepted.filter(isLatest), ...accepted.filter((request) => !isLatest(request)).reverse()];
  }

  /** Lays the history ready for a device that this one has let in, unless it has not been opened since. */
  private async handOver([request, ...others]: readonly TransferRequest[]): Promise<void> {
    if (!request) {
      this.change({ transferCode: '', transferNote: '', transferPreparing: false });
      return;
    }
    try {
      const { confirmationCode, waiting, qr } = await this.transport.finishAccepted(request);
      const { incomingRequest, transferPreparing, transferCode } = this.state.getState();
      // The code of one that was given up would hide the question about the next while its user answers.
      const isAnswering = incomingRequest && !transferPreparing && !transferCode;
      this.change({
        transferCode: qr || isAnswering ? '' : confirmationCode,
        transferNote: waiting.length ? HANDOVER_PARTIAL : '',
      });
    } catch (error) {
      const { transferPreparing, transferCode } = this.state.getState();
      // While the dialog waits for this device's code, that of another one would be typed in.
      const isAwaited = transferPreparing && request.id === this.run.acceptedId;
      if (others.length > 0 && !isAwaited) return this.handOver(others);
      if (errorText(error).includes('SECURITY_')) this.change({ transferNote: HANDOVER_STOPPED });
      // What is laid ready stays so.
      else if (!transferCode) this.change({ transferNote: HANDOVER_LATER });
    }
  }

  private async backUp(): Promise<boolean> {
    await this.quiet();
    if (this.isOver) return false;
    const { historyRevision, nextBackupAt } = this.transport;
    if (performance.now() < nextBackupAt) {
      this.backupDueAt = nextBackupAt;
      return true;
    }
    const failure = await this.transport.flush().then(() => undefined, errorText);
    if (this.isOver) return false;
    this.set({ backupProblem: failure === undefined ? '' : backupProblem(failure) });
    if (this.transport.historyRevision !== historyRevision) this.services.historyChanged();
    return failure === undefined;
  }
}

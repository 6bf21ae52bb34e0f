import type { DeviceLink } from '../device-link';
import type { GroupLog } from '../groups/group-log';
import { apiFailureStatus, errorText } from '../transport-errors';
import type { Devices } from './devices';
import { activeDevice } from './devices';
import {
  assertScannedKey,
  HISTORY_DECLINED,
  parseLoginQr,
  type QrLoginRequest,
  sealLoginEnvelope,
} from './qr-login';
import type { Transfers } from './transfers';

const QR_LOGIN = '/crypto/qr-login';

/** The statuses of a login whose approval has reached the service. */
const APPROVED = new Set<QrLoginRequest['status']>(['approved', 'consumed', 'completed']);

/** Lets a computer in by the code on its screen: the phone's side and the computer's. */
export class QrLogins {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly devices: Devices,
    private readonly transfers: Transfers,
  ) {}

  // Phone

  private inspect(id: string): Promise<QrLoginRequest> {
    return this.link.request('POST', `${QR_LOGIN}/inspect`, { id });
  }

  async inspectLogin(qrText: string): Promise<QrLoginRequest> {
    const request = await this.inspect(parseLoginQr(qrText));
    await assertScannedKey(qrText, request.publicKey);
    return request;
  }

  /** The user has compared the codes. */
  async approveLogin(request: QrLoginRequest): Promise<void> {
    const { id, targetUserId } = request;
    if (targetUserId && targetUserId !== this.link.userId) throw new Error('QR_ACCOUNT_MISMATCH');
    if (await this.transfers.qrCompletion()) await this.transfers.cancelQrInvitation();
    const { invitation } = await this.transfers.inviteDevice(id);
    const ciphertext = await sealLoginEnvelope(request, invitation);
    try {
      await this.link.signedRequest('POST', `${QR_LOGIN}/decision`, { id, accept: true, ciphertext });
    } catch (error) {
      if (!(await this.hasArrived(id))) throw error;
    }
  }

  /** Whether the service has accepted the approval although its response was lost. If surely not, the invitation is cancelled. */
  private async hasArrived(id: string): Promise<boolean> {
    let isRefused = false;
    try {
      const { status, confirmedByThisSession } = await this.inspect(id);
      if (confirmedByThisSession && APPROVED.has(status)) return true;
      isRefused = !APPROVED.has(status);
    } catch (error) {
      isRefused = apiFailureStatus(error) === 404;
    }
    if (isRefused) await this.finishPhoneLogin(id);
    return false;
  }

  async declineLogin({ id }: Pick<QrLoginRequest, 'id'>): Promise<void> {
    await this.link.request('POST', `${QR_LOGIN}/decision`, { id, accept: false, ciphertext: '' });
  }

  phoneLoginStatus(id: string): Promise<Pick<QrLoginRequest, 'status'>> {
    return this.link.request('POST', `${QR_LOGIN}/status`, { id });
  }

  /** Serves the computer its history, a step at a time; true once the computer has it. */
  async advanceLogin(): Promise<boolean> {
    for (const request of await this.transfers.pending()) {
      if (!(await this.transfers.matchesQr(request))) continue;
      if (request.status === 'pending') await this.transfers.decide(request, true, undefined, true);
      if (request.status === 'accepted') {
        await this.transfers.finishAccepted(request).catch(async (error) => {
          if (errorText(error).includes('awaits the new device backup key')) return;
          // The computer has taken an earlier offer meanwhile: a transfer that is over takes no other.
          if (!(await this.transfers.qrCompletion())) throw error;
        });
      }
    }
    return this.transfers.qrCompletion();
  }

  async finishPhoneLogin(id: string): Promise<void> {
    await this.link.store.qr_login_invitation_cancel({ loginRequestId: id });
  }

  // Computer

  private async isTrusted(): Promise<boolean> {
    // After an account reset elsewhere the account's devices can't be checked here.
    if (!(await this.devices.ownPlace()).isActive) return false;
    const { id, publicKey } = await this.link.identity();
    return activeDevice(await this.devices.devices(), id)?.credentialPublicKey === publicKey;
  }

  /** A computer that was trusted before needs no transfer. */
  async hasTrustedLocalHistory(): Promise<boolean> {
    // On a fresh installation this makes the store of the account.
    await this.link.identity();
    const { pending, restored } = await this.devices.transferState();
    if (pending || restored) return false;
    const { configured } = await this.link.store.recovery_status();
    return configured && (await this.isTrusted());
  }

  /** Takes the history as soon as the phone has laid it ready. */
  async loginHistoryReady(transferId: string): Promise<boolean> {
    const { pending, restored } = await this.devices.transferState();
    if (!pending && !restored) {
      const { completedTransfer, confirmed } = await this.link.store.qr_login_status();
      return completedTransfer === transferId && confirmed && (await this.isTrusted());
    }
    if (pending?.id !== transferId && restored !== transferId) {
      throw new Error('SECURITY_LOGIN_TRANSFER_CHANGED');
    }
    if (pending && !restored && (await this.transfers.readTransfer(transferId)).status === 'accepted') {
      await this.devices.ensureRecoveryKey();
      await this.log.keyPackages.ensureKeyPackage();
    }
    const answer = await this.transfers.consumeTransfer();
    if ('completed' in answer) return true;
    // The user would wait until the invitation expires.
    if (answer.status === 'declined') throw new Error(HISTORY_DECLINED);
    return false;
  }

  async acknowledgeLogin(id: string): Promise<void> {
    await this.link.signedRequest('POST', `${QR_LOGIN}/ready`, { id });
  }
}

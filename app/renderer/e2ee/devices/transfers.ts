/*
 * Carries the account's trust and sealed history from a trusted device to a new one, with the
 * service in between. The new device posts a signed request, the trusted one signs its decision
 * and uploads a signed envelope, and the new one checks, opens and completes it. Both sides tie
 * their steps to the text that transferText makes of the request, so a request changed on the way
 * fails. The local store remembers each side's progress, and the new device compares the service's
 * answers with it. Codes typed by the user link the two screens unless an invitation was scanned.
 */
import { verify25519 } from '@nadri/shared/e2ee/curve25519-compat';
import { transferApprovalText, transferDownloadText } from '@nadri/shared/e2ee/device-trust-texts';
import { decodeJson, encodeJson, sha, unb64, utf8 } from '@nadri/shared/e2ee/encoding';
import { parseRecoveryInvitation, type QrInvitation } from '@nadri/shared/e2ee/recovery-qr';
import { verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import type { LocalTransferRequest } from '@nadri/shared/e2ee/store/store-operations';
import {
  type TransferRequestFields,
  transferOfferText,
  transferText,
} from '@nadri/shared/e2ee/transfer-package';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import type { GroupLog } from '../groups/group-log';
import type { GroupWaitingNotice } from '../groups/welcomes';
import { apiFailureStatus, errorText } from '../transport-errors';
import type { Backups } from './backups';
import { type ArchivedPackage, newDownloadNonce } from './backups';
import type { Devices } from './devices';
import { activeDevice } from './devices';
import {
  assertTransferBinding,
  connectionCode,
  isRequestActive,
  type TransferRequest,
  transferConfirmationCode,
} from './transfer-request';

/** The sealed history, signed by the device that gives it. */
interface TransferEnvelope {
  /**
   * receiveOffer refuses any other value, so a change of the envelope's shape needs both sides
   * changed.
   */
  formatVersion: 1;
  authorizerDeviceId: string;
  payload: string;
  /**
   * Covers the request's binding and the digest of the payload, not the envelope as a whole.
   */
  signature: string;
}

/**
 * The code is for the user to type on the new device; qr is there only if the store's check of the
 * request reported it.
 */
export interface FinishedApproval {
  confirmationCode: string;
  waiting: GroupWaitingNotice[];
  qr?: true;
}

/**
 * Compared with the whole error text, so the second try in createTransfer depends on this exact
 * wording.
 */
const LIFETIME_REFUSED = 'Crypto API POST /crypto/transfers 400: Invalid transfer TTL';
/** What a clock that is ahead adds to it still lies within what the service allows. */
const CAUTIOUS_LIFETIME_MS = 300_000;

/** The store keeps a request that belongs to another code. */
const OTHER_QR = 'SECURITY_QR_TRANSFER_PENDING';

/**
 * Searched for within the store's error text when an earlier invitation stands in the way of a new
 * one.
 */
const OTHER_INVITATION = 'SECURITY_QR_INVITATION_ACTIVE';

const transferPath = (id: string) => `/crypto/transfers/${id}`;

/** Brings a new device into the account's trust and hands it the history. */
export class Transfers {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly devices: Devices,
    private readonly backups: Backups,
  ) {}

  /**
   * Only the returned copy says "declined"; the service's own record stays as it was.
   */
  async readTransfer(id: string): Promise<TransferRequest> {
    const request = await this.link.request<TransferRequest>('GET', transferPath(id));
    return (await this.isPossible(request)) ? request : { ...request, status: 'declined' };
  }

  /** The service keeps a request open when the device that asks, or the one that has let it in, is revoked. */
  private async isPossible(request: TransferRequest): Promise<boolean> {
    // A finished request keeps its status whatever the roster says, which also spares fetching the
    // roster.
    if (!isRequestActive(request)) return true;
    const { deviceId, authorizerDeviceId } = request;
    const { devices } = await this.log.rosters.ownRoster();
    // A device that the roster doesn't list passes, since a new one isn't on it yet. While nobody
    // has accepted, authorizerDeviceId is undefined and matches no device.
    return !devices.some(
      (device) => device.status === 'revoked' && [deviceId, authorizerDeviceId].includes(device.id),
    );
  }

  /** Undefined when the service doesn't know the request. */
  async findTransfer(id: string): Promise<TransferRequest | undefined> {
    try {
      return await this.readTransfer(id);
    } catch (error) {
      // Other failures must go on to the caller: discardOldRequest takes undefined as "the service
      // doesn't know it" and could drop a request that is still alive.
      if (apiFailureStatus(error) !== 404) throw error;
      return undefined;
    }
  }

  /**
   * The store's record lacks the device's id and key, so they are filled in from the identity
   * before the texts are compared.
   */
  assertOwnTransfer(
    received: TransferRequest,
    local: LocalTransferRequest,
    { id: deviceId, publicKey }: DeviceIdentity,
  ): void {
    assertTransferBinding(this.link.userId, received, { ...local, deviceId, publicKey });
  }

  // New device

  /** Asks the trusted devices, with the text of a scanned invitation or without. */
  async createTransfer(invitationText?: string, qrLoginRequestId?: string): Promise<TransferRequest> {
    // The first try leaves the lifetime to the store. Only the refusal of that lifetime leads to a
    // second try, with 300,000 ms, which is five minutes; ask has dropped the refused request by
    // then.
    const ask = (lifetimeMs?: number) => this.ask(invitationText, qrLoginRequestId, lifetimeMs);
    try {
      return await ask();
    } catch (error) {
      if (errorText(error) !== LIFETIME_REFUSED) throw error;
      return ask(CAUTIOUS_LIFETIME_MS);
    }
  }

  private async ask(
    invitationText: string | undefined,
    qrLoginRequestId: string | undefined,
    lifetimeMs: number | undefined,
  ): Promise<TransferRequest> {
    const me = await this.devices.enrollmentIdentity();
    const now = this.link.now();
    // Parsed before anything is discarded, so a text on which the parser throws leaves the stored
    // request alone.
    const invitation = invitationText && parseRecoveryInvitation(invitationText, this.link.userId, now);
    // With an invitation, only a request that is over goes at this point. Without one, an accepted
    // request goes too, so that the user can start again.
    await this.discardOldRequest(me, invitation ? [] : ['accepted']);
    const { id: deviceId, publicKey } = me;
    // Reads the clock anew at each call, because discarding may have waited for the service in
    // between.
    const create = () =>
      this.link.store.transfer_create({
        ...(invitation && { qrInvitation: invitation }),
        deviceId,
        publicKey,
        now: this.link.now(),
        ...(lifetimeMs && { lifetimeMs }),
      });
    // The stored request belongs to another code, so now even an active one gives way. This
    // happens once; a second refusal reaches the caller.
    const { pending } = await create().catch(async (error) => {
      if (!errorText(error).includes(OTHER_QR)) throw error;
      await this.discardOldRequest(me, ['accepted', 'pending']);
      return create();
    });
    const request = { ...pending, deviceId, publicKey };
    const selfSignature = await this.link.sign(transferText(this.link.userId, request));
    const body = { ...request, selfSignature, ...(qrLoginRequestId && { qrLoginRequestId }) };
    let answer: TransferRequest;
    try {
      answer = await this.link.request<TransferRequest>('POST', '/crypto/transfers', body);
    } catch (error) {
      // The next try needs a new request with a shorter lifetime. After any other error the stored
      // one stays, as the service may have received it although the answer got lost.
      if (errorText(error) === LIFETIME_REFUSED) {
        await this.link.store.transfer_discard({ id: pending.id });
      }
      throw error;
    }
    this.assertOwnTransfer(answer, pending, me);
    return answer;
  }

  /**
   * What keeps the user from connecting another way: a request by a scanned code that never reached the service, and one that
   * was accepted by a device that may be gone since, or on which nobody decides.
   */
  private async discardOldRequest(
    me: DeviceIdentity,
    outdated: readonly TransferRequest['status'][],
  ): Promise<void> {
    // A restored request already has its history here and only awaits completion, so it must not
    // be discarded.
    const { pending, restored, qr } = await this.devices.transferState();
    if (!pending || restored) return;
    const known = await this.findTransfer(pending.id);
    if (known) this.assertOwnTransfer(known, pending, me);
    // A request that the service knows goes when it is no longer active or its status is listed:
    // with ['accepted'], a pending one stays. One that it doesn't know goes when its time is up,
    // or at once if it came from a scanned code and the list isn't empty.
    const isOver = known
      ? !isRequestActive(known) || outdated.includes(known.status)
      : (qr && outdated.length > 0) || Date.parse(pending.expiresAt) <= this.link.now();
    if (isOver) await this.link.store.transfer_discard({ id: pending.id });
  }

  /** Takes the history as soon as it is ready; until then returns the request to wait for. */
  async consumeTransfer(
    code?: string,
  ): Promise<{ completed: true } | (TransferRequest & { confirmationRequired?: true })> {
    // Can be called again after a failure: a request whose history is already restored skips the
    // download and only repeats the completion.
    const { pending, restored, qr } = await this.devices.transferState();
    const id = pending?.id ?? restored;
    if (!id) throw new Error('No transfer request');
    const isRestored = restored === id;
    // For a restored request, "unknown" is a fine answer and ends in forgetTransfer. For one still
    // waiting, readTransfer throws on 404, so that a missing request never passes for a completed
    // one.
    const request = isRestored ? await this.findTransfer(id) : await this.readTransfer(id);
    if (pending && request) this.assertOwnTransfer(request, pending, await this.link.identity());
    // The history is here. Whether the service has heard of it or given the request up, nothing is left to do.
    if (!request || (isRestored && request.status !== 'accepted')) return this.forgetTransfer(id);
    const { envelopeDigest } = request;
    // Declined and expired requests come back this way too, so the caller has to look at the
    // status.
    if (request.status !== 'accepted' || !envelopeDigest) return request;

    if (!isRestored) {
      // Asks for the code before anything is downloaded. A scanned request needs none, because
      // receiveOffer has the store verify its offer instead.
      if (!code && !qr) return { ...request, confirmationRequired: true };
      const binding = transferText(this.link.userId, request);
      // Compared as an exact string, including the spaces between the groups of four.
      if (!qr && code !== (await transferConfirmationCode(binding, envelopeDigest))) {
        throw new Error('SECURITY_TRANSFER_CONFIRMATION');
      }
      const payload = await this.receiveOffer(request, binding, !!qr);
      // The payload describes the archive, whose download has to succeed before the store opens
      // the history. If either step throws, the request isn't completed and can be tried again.
      await this.backups.downloadArchive(decodeJson(payload) as ArchivedPackage, 'transfer');
      await this.link.store.transfer_open({ id, ciphertext: payload, binding });
    }
    // Reported only once the history is open. If this call fails, the store still has the request,
    // and the next consumeTransfer reports it again.
    await this.link.signedRequest('POST', `${transferPath(id)}/complete`, {});
    return this.forgetTransfer(id);
  }

  /**
   * The archive's chunks are kept under the request's id, so that one id clears both.
   */
  private async forgetTransfer(id: string): Promise<{ completed: true }> {
    await this.link.store.transfer_complete({ id });
    await this.link.store.archive_chunk_clear({ archiveId: id });
    return { completed: true };
  }

  /** The sealed history, once it is sure which device gives it. */
  private async receiveOffer(
    { id, envelopeDigest, authorizerDeviceId }: TransferRequest,
    binding: string,
    isQr: boolean,
  ): Promise<string> {
    // The signed text and the body must carry the same nonce and timestamp, or the signature
    // doesn't fit the request.
    const nonce = newDownloadNonce();
    const timestamp = this.link.now();
    const signature = await this.link.sign(transferDownloadText(this.link.userId, id, nonce, timestamp));
    const { ciphertext } = await this.link.request('POST', `${transferPath(id)}/download`, {
      nonce,
      timestamp,
      signature,
    });
    // The digest covers the whole decoded envelope. The typed code was derived from the same
    // digest, so this check ties the downloaded bytes to what the user has confirmed.
    if ((await sha(unb64(ciphertext))) !== envelopeDigest) throw new Error('SECURITY_TRANSFER_DIGEST');

    const envelope = decodeJson(ciphertext) as TransferEnvelope | null | undefined;
    const roster = await this.log.rosters.ownRoster();
    // Comes before the lookup, because the key that checks the envelope's signature is taken from
    // this roster.
    await verifyRoster(roster);
    const authorizer = authorizerDeviceId && activeDevice(roster, authorizerDeviceId);
    // The cast above proves nothing about the content, so the fields are tested here. A request
    // that names no authorizer, or one that isn't active, fails as well.
    const isOffer =
      authorizer &&
      envelope?.formatVersion === 1 &&
      envelope.authorizerDeviceId === authorizerDeviceId &&
      typeof envelope.payload === 'string';
    if (!isOffer) throw new Error('SECURITY_TRANSFER_AUTHORIZER');

    const { payload } = envelope;
    // The key comes from the roster and not from the envelope. As the signed text includes the
    // binding, an offer made for another request doesn't verify.
    const isSigned = await verify25519(
      unb64(authorizer.credentialPublicKey),
      unb64(envelope.signature),
      utf8(transferOfferText(binding, await sha(unb64(payload)))),
    );
    if (!isSigned) throw new Error('SECURITY_TRANSFER_SIGNATURE');
    // Nobody has typed a code in this case, so the store has to accept the offer too.
    if (isQr) {
      const offer = { id, binding, roster, authorizerDeviceId, payload, signature: envelope.signature };
      await this.link.store.qr_offer_verify(offer);
    }
    return payload;
  }

  // Trusted device

  /** The requests that the account's devices wait with. */
  async pending(): Promise<TransferRequest[]> {
    const requests: TransferRequest[] = [];
    for (const request of await this.link.signedRequest<TransferRequest[]>('GET', '/crypto/transfers')) {
      if (await this.isPossible(request)) requests.push(request);
    }
    // Removes what the store keeps for requests not in this list. A failed listing throws earlier,
    // so it can't pass for an empty list and clear everything.
    const { removed } = await this.link.store.transfer_cleanup({
      activeIds: requests.map(({ id }) => id),
    });
    for (const archiveId of removed) await this.link.store.archive_chunk_clear({ archiveId });
    return requests;
  }

  /**
   * Both devices get the same code, as it depends only on the user's id and the request.
   */
  fingerprint(request: TransferRequestFields): Promise<string> {
    return connectionCode(this.link.userId, request);
  }

  /** `code` is the connection code that the user reads off the new device. */
  async decide(
    request: TransferRequest,
    accept: boolean,
    code?: string,
    viaQr = false,
  ): Promise<TransferRequest> {
    // Checks the code against the caller's copy of the request; the comparison below then makes
    // sure that the service still has the same one.
    if (accept && !viaQr && code !== (await this.fingerprint(request))) {
      throw new Error('SECURITY_TRANSFER_FINGERPRINT');
    }
    if (!accept && viaQr) await this.cancelQrInvitation();
    const { id, version } = request;
    const binding = transferText(this.link.userId, request);
    if (transferText(this.link.userId, await this.readTransfer(id)) !== binding) {
      throw new Error('SECURITY_TRANSFER_CHANGED');
    }
    const roster = await this.log.rosters.checkedOwnRoster();
    // The version after the current one, such as 8 for a roster at 7. It is sent with a refusal
    // too.
    const rosterVersion = roster.version + 1;
    const decision = accept ? 'accepted' : 'declined';
    const signatures: { signature?: string; approvalSignature?: string } = {};
    if (accept) {
      const { deviceId, publicKey, ephemeralPublicKey } = request;
      // A second "add" for one id would make every device refuse the roster.
      if (!roster.devices.some(({ id }) => id === deviceId)) {
        // The condition looks at devices of any status, so a revoked id isn't added again either.
        signatures.signature = (
          await this.devices.signRosterEvent(roster, 'add', deviceId, publicKey)
        ).signature;
      }
      const approval = { id, binding, ephemeralPublicKey, request, now: this.link.now() };
      // Approved in the store before the service hears of it, as finishAccepted later has the
      // store check the request.
      if (viaQr) await this.link.store.qr_request_approve(approval);
      else await this.link.store.transfer_approve(approval);
      // This is the roster from before the addition, so a device that is only now being added gets
      // the roster signature alone, and one that was already active gets the approval signature
      // alone.
      if (activeDevice(roster, deviceId)) {
        const me = await this.link.identity();
        const text = transferApprovalText(this.link.userId, me.id, request, decision, version);
        signatures.approvalSignature = await this.link.sign(text);
      }
    }
    const body = { decision, version, rosterVersion, ...signatures };
    return this.link.signedRequest('POST', `${transferPath(id)}/decision`, body);
  }

  /** Lays the history ready for a device that this one has accepted. */
  async finishAccepted(request: TransferRequest): Promise<FinishedApproval> {
    const me = await this.link.identity();
    // The envelope names this device as its giver, and the new device refuses it unless the
    // request names the same one.
    if (request.authorizerDeviceId !== me.id) throw new Error('Transfer belongs to another authorizer');
    const { id, deviceId, ephemeralPublicKey } = request;
    const binding = transferText(this.link.userId, request);
    const { qr } = await this.link.store.transfer_check({ id, binding, ephemeralPublicKey });
    const { keys } = await this.backups.backupRecipients();
    // The history is sealed only once the new device is among the backup recipients; until then
    // this throws and has to be called again later.
    if (!Object.hasOwn(keys, deviceId)) throw new Error('Transfer awaits the new device backup key');
    await this.backups.flush();

    const offer = await this.link.store.transfer_seal({ ...request, binding });
    // The receiver computes the digest anew from the decoded payload, so offer.digest must be
    // taken over those same bytes.
    const envelope: TransferEnvelope = {
      formatVersion: 1,
      authorizerDeviceId: me.id,
      payload: offer.ciphertext,
      signature: await this.link.sign(transferOfferText(binding, offer.digest)),
    };
    const ciphertext = encodeJson(envelope);
    // Not the digest signed above: that one covers the payload, this one the whole envelope, and
    // the confirmation code is made from this one.
    const digest = await sha(unb64(ciphertext));
    // The archive goes up before the envelope, because the new device starts its download as soon
    // as the request has an envelope digest.
    await this.backups.uploadArchive(ciphertext, digest, 'transfer');
    await this.link.signedRequest('PUT', `${transferPath(id)}/envelope`, { ciphertext, digest });
    return {
      confirmationCode: await transferConfirmationCode(binding, digest),
      waiting: this.backups.availableHistoryWaiting,
      ...(qr && { qr }),
    };
  }

  // Codes to scan

  async inviteDevice(loginRequestId?: string): Promise<{ invitation: QrInvitation }> {
    const roster = await this.log.rosters.checkedOwnRoster();
    const { id: deviceId, publicKey } = await this.link.identity();
    const now = this.link.now();
    const invitation = { roster, deviceId, publicKey, now, ...(loginRequestId && { loginRequestId }) };
    const create = () => this.link.store.qr_invitation_create(invitation);
    return create().catch(async (error) => {
      // An invitation that is still shown or already used is left alone, and the caller gets the
      // store's error.
      if (!errorText(error).includes(OTHER_INVITATION) || !(await this.isInvitationForgotten())) throw error;
      await this.cancelQrInvitation();
      return create();
    });
  }

  /** Made for a computer that has never asked for the history. No screen shows it, so nobody could give it up. */
  private async isInvitationForgotten(): Promise<boolean> {
    // A request id means that a device has already answered the invitation, so it isn't forgotten
    // even if it can no longer be read.
    const { requestId } = await this.link.store.qr_invitation_progress();
    return !requestId && !(await this.qrInvitation()).invitation;
  }

  createQrInvitation(): Promise<{ invitation: QrInvitation }> {
    return this.inviteDevice();
  }

  qrInvitation(): Promise<{ invitation: QrInvitation | null }> {
    return this.link.store.qr_invitation_read({ now: this.link.now() });
  }

  async cancelQrInvitation(): Promise<void> {
    await this.link.store.qr_invitation_cancel();
  }

  /** Whether the device that scanned this one's code has its history. */
  async qrCompletion(): Promise<boolean> {
    // False as well while no device has asked, or when the service doesn't know the request.
    const { requestId } = await this.link.store.qr_invitation_progress();
    return !!requestId && (await this.findTransfer(requestId))?.status === 'completed';
  }

  async matchesQr(request: TransferRequest): Promise<boolean> {
    try {
      // A check that throws counts as no match, so an error never makes a request pass for a
      // scanned one.
      return (await this.link.store.qr_request_check({ request, now: this.link.now() })).matched === true;
    } catch {
      return false;
    }
  }
}

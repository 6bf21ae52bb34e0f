import { sendFailureDetails } from '@nadri/shared/chat/send-failure';
import type { AccountResetState } from '@nadri/shared/e2ee/crypto-record';
import { rosterEventText, verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import type { DeviceLink } from '../device-link';
import { encodeSignedText } from '../device-link';
import { isConflict } from '../groups/conflicts';
import type { GroupLog } from '../groups/group-log';
import { requirePlace } from './devices';

export interface AccountResetChallenge {
  operationId: string;
  /** The place that the reset will take in the roster. */
  rosterVersion: number;
  previousHash: string;
}

interface ResetOperation {
  operationId: string;
  deviceId: string;
  status: string;
}

/** Gives an account a new identity when neither a device nor a code is left. Its history is lost. */
export class AccountReset {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
  ) {}

  accountResetAvailability(): Promise<{ enabled: boolean }> {
    return this.link.request('GET', '/crypto/account-reset/availability');
  }

  async pendingReset(): Promise<AccountResetState | null> {
    return (await this.link.store.account_reset_status()).pending;
  }

  /** The password proves whose account it is; it goes into this one request and is kept nowhere. */
  async prepareAccountReset(password: string): Promise<AccountResetChallenge> {
    await this.link.identity();
    const { id: deviceId, publicKey } = await this.link.store.account_reset_identity();
    const { operationId } = (await this.link.store.account_reset_prepare()).pending;
    const challenge = await this.link.request<AccountResetChallenge>(
      'POST',
      '/crypto/account-reset/challenge',
      {
        operationId,
        deviceId,
        publicKey,
        password,
      },
    );
    requirePlace({ version: challenge.rosterVersion, previousHash: challenge.previousHash });
    await this.link.store.account_reset_challenge({ challenge });
    return challenge;
  }

  /** The user has confirmed that the history is given up. */
  async completeAccountReset(): Promise<void> {
    const reset = await this.pendingReset();
    const challenge = reset?.challenge as AccountResetChallenge | undefined;
    if (!challenge) throw new Error('Account confirmation required');
    if (!reset?.body) {
      const { operationId, rosterVersion, previousHash } = challenge;
      const { id, publicKey } = await this.link.store.account_reset_identity();
      const text = rosterEventText(
        this.link.userId,
        rosterVersion,
        'account_reset',
        id,
        publicKey,
        previousHash,
      );
      const { signature } = await this.link.store.account_reset_sign({ bytes: encodeSignedText(text) });
      const body = { operationId, confirmHistoryLoss: true as const, signature };
      await this.link.store.account_reset_confirm({ body });
    }
    await this.resumeAccountReset();
  }

  /** Sends a confirmed reset until its receipt is stored. */
  private async resumeAccountReset(): Promise<void> {
    const reset = await this.pendingReset();
    if (!reset?.body || reset.receipt) return;
    const receipt = await this.link.request('POST', '/crypto/account-reset/complete', reset.body);
    const roster = await this.log.rosters.ownRoster();
    const { id, publicKey } = await this.link.store.account_reset_identity();
    // Revoked when another device has reset the account since: then this one asks to be let in like any revoked one.
    const isListed = roster.devices.some(
      (device) => device.id === id && device.credentialPublicKey === publicKey,
    );
    if (receipt['deviceId'] !== id || !isListed) throw new Error('SECURITY_RESET_RECEIPT');
    // From here on, what the user writes is for the new identity.
    await this.stopOldMessages();
    await this.link.store.account_reset_ack({ receipt, roster });
  }

  /** They were written under the identity that the reset ends. */
  async stopOldMessages(): Promise<void> {
    const { items } = await this.link.store.outbox_list();
    const { code: failureCode, message: error } = sendFailureDetails('SEND_ACCOUNT_RESET');
    const patch = { state: 'error', retryable: false, error, failureCode } as const;
    for (const { id, state } of items) {
      if (state !== 'accepted') await this.link.store.outbox_patch({ id, patch });
    }
  }

  /** A device that has lost its place again has nothing left to do for its reset. */
  async endOvertakenReset(operationId: string): Promise<void> {
    const { id } = await this.link.identity();
    const roster = await this.log.rosters.ownRoster();
    if (roster.devices.find((device) => device.id === id)?.status !== 'revoked') return;
    await verifyRoster(roster);
    await this.link.store.account_reset_finish({ operationId });
  }

  /** Forgets a reset that the service will never complete, so that the password can be given again. */
  async restartAccountReset(): Promise<void> {
    const reset = await this.pendingReset();
    if (!reset) return;
    const { operationId } = reset;
    const operation = await this.link.request<ResetOperation>('GET', `/crypto/account-reset/${operationId}`);
    const { id } = await this.link.store.account_reset_identity();
    const isOver = operation.status === 'expired' || operation.status === 'stale';
    if (operation.deviceId !== id || !isOver) {
      throw new Error('Recovery operation may still complete; retry it first');
    }
    await this.link.store.account_reset_restart({ ...operation });
  }

  /**
   * For start-up: a reset that was confirmed but not sent in time would else end every start, and the user would never
   * be asked again.
   */
  async resumeOrDropAccountReset(): Promise<void> {
    try {
      await this.resumeAccountReset();
    } catch (error) {
      if (!isConflict(error)) throw error;
      await this.restartAccountReset().catch(() => {
        throw error;
      });
    }
  }
}

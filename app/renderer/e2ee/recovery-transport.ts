import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { verifyRecoverySnapshot } from '@nadri/shared/e2ee/recovery-crypto';
import type { RecoveryChat } from './backup-transport';
import { activeDevices, lastReset } from './chat-records';
import { DeviceTransferTransport } from './device-transfer-transport';
import { recoveryFlights } from './recovery-flights';
import { errorText } from './transport-errors';

/** What a start leaves the screens to show. */
export interface StartResult {
  /** The account's recovery code is new, or not yet known to be written down. */
  created: boolean;
  code?: string;
  verifier?: string;
  salt?: string;
  /** This device waits for a trusted one. */
  transferPending?: true;
}

export interface MaintenanceNotice {
  chatId: string;
  message: string;
}

/** Beginnings of the texts that tell the user what a group waits for. */
const TELLING_TEXTS = ['Группа ждёт', 'Одно из доверенных устройств'];

/** Keys run out by the clock alone. */
const LONGEST_TRUST_MS = 10 * 60_000;

/** Everything that changes which devices an account trusts. */
export class RecoveryTransport extends DeviceTransferTransport {
  /** Brings this device into a trusted and recoverable state; may be run again at any time. */
  async initialize(): Promise<StartResult> {
    // On a fresh installation this makes the store of the account.
    await this.identity();
    await this.resumeOrDropAccountReset();
    const confirmed = await this.pendingReset();
    if (confirmed?.receipt) {
      await this.#stopOldMessages();
      await this.endOvertakenReset(confirmed.operationId);
    }
    const result = await this.initializeNormal();
    this.#finishUpload();
    const reset = await this.pendingReset();
    if (reset?.receipt) {
      const { operationId } = reset;
      await this.ensureKeyPackage();
      await this.resumeLostGroups(operationId);
      await this.store.account_reset_finish({ operationId });
    }
    return result;
  }

  /**
   * Files that a crash or a lost connection has stopped take the account's only place for an upload. Nobody waits for
   * them here: with a slow connection that takes minutes.
   */
  #finishUpload(): void {
    if (this.coordination.attachments.has(this.userId)) return;
    // The chat that it belongs to shows what is wrong with it.
    this.resumeAttachmentUpload().catch(() => {});
  }

  /** They were written under the identity that the reset has ended. */
  async #stopOldMessages(): Promise<void> {
    const { items } = (await this.runtime.invokeCrypto(this.userId, 'outbox_list', {})) as {
      items: OutboxItem[];
    };
    const patch = {
      state: 'error',
      retryable: false,
      error: 'После аварийного восстановления отправьте сообщение заново.',
    };
    for (const { id, state } of items) {
      if (state !== 'accepted') await this.runtime.invokeCrypto(this.userId, 'outbox_patch', { id, patch });
    }
  }

  async initializeNormal(): Promise<StartResult> {
    if (await this.#awaitsTransfer()) return { created: false, transferPending: true };
    if (await this.#isRotating()) await this.rotateSigningCredential();
    await this.registerFirstDevice();
    await this.ensureRecoveryKey();
    const { pending: restore } = await this.store.restore_pending();
    if (restore?.operationId) return { created: false };

    const { configured, confirmed } = await this.recoveryStatus();
    if (configured && confirmed) return { created: false };
    if (!configured && (await this.#adoptRecoveryKeys())) return { created: false };
    const result = await this.store.recovery_init();
    if (result.created) await this.flush();
    return result;
  }

  async #isRotating(): Promise<boolean> {
    // A device that is not registered yet has no key to replace, and its store wouldn't answer.
    if ((await this.store.bootstrap_status()).pending) return false;
    if (!(await this.store.credential_rotation()).pending) return false;
    // Nor has a revoked one: it is to hear that it needs a new approval, not that its key could not be replaced.
    const { id } = await this.identity();
    const { devices } = await this.ownRoster();
    return !devices.some((device) => device.id === id && device.status === 'revoked');
  }

  /** Helps a trusted device to hand the history over, as long as it has not come. */
  async #awaitsTransfer(): Promise<boolean> {
    const me = await this.identity();
    const { pending, restored } = await this.transferState();
    if (!pending || restored) return false;
    const request = await this.findTransfer(pending.id);
    // It was never sent or has ended: the screens offer to ask again.
    if (!request) return true;
    this.assertOwnTransfer(request, pending, me);
    if (request.status === 'accepted') {
      await this.ensureRecoveryKey();
      await this.ensureKeyPackage();
    }
    return true;
  }

  /** Takes over the public keys of the account's recovery code; false when it has none yet. */
  async #adoptRecoveryKeys(): Promise<boolean> {
    const record = await this.latestBackup();
    if (!record) return false;
    const roster = await this.checkedOwnRoster();
    const resetVersion = lastReset(roster)?.version ?? 0;
    // A reset has cancelled the code from before, whatever the service still offers.
    const bound = roster.events.findLast(
      ({ action, version }) => action === 'recovery_bind' && version > resetVersion,
    );
    const isBound =
      bound?.recoveryVerifier === record.verifier &&
      bound.recoveryEncryptionPublicKey === record.encryptionPublicKey &&
      bound.recoverySalt === record.salt;
    if (!isBound) throw new Error('SECURITY_RECOVERY_BIND');
    await verifyRecoverySnapshot(this.userId, record, roster);
    await this.store.recovery_public_setup({ ...record });
    return true;
  }

  /** Keeps the keys of all groups fresh. `pause` lets the user's own work go first. */
  async maintainGroups(
    pause: () => Promise<unknown> = async () => {},
  ): Promise<{ waiting: MaintenanceNotice[] }> {
    this.#finishUpload();
    const chats = await this.recoveryChats();
    const waiting: MaintenanceNotice[] = [];
    try {
      await this.selfGroup.maintainGroupMaterial(this.selfChatId);
    } catch {
      waiting.push({
        chatId: this.selfChatId,
        message:
          'Ожидаем обновления ключей ваших устройств. Откройте Nadri на другом доверенном устройстве; попытка повторится автоматически.',
      });
    }
    for (const chat of chats) {
      const { chatId } = chat;
      await pause();
      try {
        await this.withMetadataSnapshot(() => this.#maintainGroup(chat));
      } catch (error) {
        const text = errorText(error);
        const message = TELLING_TEXTS.some((beginning) => text.startsWith(beginning))
          ? text
          : 'Подготовка защищённой группы будет повторена при подключении.';
        waiting.push({ chatId, message });
      }
    }
    return { waiting };
  }
  /** An idle application does this all the time: a group in which nothing has changed since is left alone. */
  async #maintainGroup(chat: RecoveryChat): Promise<void> {
    const { chatId, groupId } = chat;
    const { orderlyGroups } = recoveryFlights(this.services.scope);
    const key = `${this.userId}:${chatId}`;
    const signs = await this.#groupSigns(chat);
    const known = orderlyGroups.get(key);
    const isFresh = known?.signs === signs && performance.now() - known.seenAt < LONGEST_TRUST_MS;
    if (isFresh && !(await this.#hasWork(chatId))) return;

    orderlyGroups.delete(key);
    const isInside = (await this.localCheckpoint(chatId)).groupId === groupId;
    if (isInside) await this.maintainGroupMaterial(chatId);
    await this.resumeEnrollment(chatId);
    if (isInside && (await this.isProtected(chatId))) {
      orderlyGroups.set(key, { signs, seenAt: performance.now() });
    }
  }

  /** Differ as soon as a device has to be let in or taken out, or has written something. */
  async #groupSigns({ chatId, groupId, generation, sequence, members }: RecoveryChat): Promise<string> {
    const rosters = await this.chatRosters(chatId);
    const inside = new Set(Object.values(members));
    const outside = rosters
      .filter(({ canRead }) => canRead)
      .flatMap((roster) => activeDevices(roster).map(({ id }) => id))
      .filter((id) => !inside.has(id));
    // They can be added once they have published keys, which no roster tells.
    const joinable = outside.length ? (await this.chatState(chatId))?.joinableDeviceIds : [];
    return JSON.stringify([
      groupId,
      generation,
      sequence,
      members,
      rosters.map(({ userId, version, canRead }) => [userId, version, canRead]),
      outside.filter((id) => joinable?.includes(id)),
    ]);
  }

  /** Things that a group waits for although it looks the same. */
  async #hasWork(chatId: string): Promise<boolean> {
    const { initial } = await this.store.get_initial_send({ chatId });
    const { deferred } = await this.store.deferred_send();
    return !!initial || deferred?.chatId === chatId || (await this.welcomeRefreshes(chatId)).length > 0;
  }
}

import type { OutboxItem } from '../../chat/outbox-state';
import type { ArchiveChunkDescriptor } from '../chunked-archive';
import type { ContactPin, ContactView, SafetyNumber } from '../contact-trust';
import type { CredentialRotation } from '../credential-rotation';
import type {
  AccountResetState,
  ByChat,
  CryptoRecord,
  DeviceIdentity,
  InitialSend,
  OwnBootstrap,
  PendingAttachmentUpload,
  PendingCommit,
  PendingKeyPackage,
  PendingSend,
  RecoveryChatCheckpoint,
  RecoverySnapshotUpload,
  RestorePending,
  TransferPending,
} from '../crypto-record';
import type { DeferredContext, DeferredEnvelope } from '../deferred-history';
import type { ResetAdmission } from '../device-trust-texts';
import type { EmergencyCodeSet } from '../emergency-codes';
import type { GroupPolicyState, PinnedGroupPolicy } from '../group-membership-policy';
import type { ApplicationPayload, ApplicationRouting, HistoryMessage } from '../history-types';
import type { RecoveryPublicKeys, RecoverySnapshot } from '../recovery-crypto';
import type { QrInvitation } from '../recovery-qr';
import type { DeviceRoster, RosterCheckpoint } from '../roster-trust';
import type { TransferOffer, TransferRequestFields } from '../transfer-package';
import type { HistoryChanges } from './history-revisions';

/** The credential keys that group members may have, by device. */
export type AllowedDevices = Record<string, string[]>;

/** The device's own position in a group. */
export interface LocalCheckpoint {
  /** Absent while the device is not in the chat's group. */
  groupId?: string;
  sequence: number;
  epoch: number;
  rotationRequired?: boolean;
  /** A commit that this device has applied has removed it from the group. */
  removed?: true;
}

export interface GroupMemberKey {
  deviceId: string;
  publicKey: string;
}

export interface LeafRefresh {
  deviceId: string;
  expired: boolean;
}

/** An encrypted event with the service's description, which must agree with what its author has encrypted. */
export interface ReceivedEvent {
  chatId: string;
  bytes: string;
  sequence: number;
  expectedEpoch: number;
  expectedSenderDeviceId: string;
  expectedClientEventId: string;
  createdAt?: string;
  senderUserId?: string;
  routing?: ApplicationRouting;
  expectedAttachmentObjectIds?: readonly string[];
  /** An event that no history accepts counts as read, without a payload, instead of being refused. */
  skipInvalid?: boolean;
  /** The message is stored, and shown once `bind_history_owners` no longer names its device as undecided. */
  isSenderUndecided?: boolean;
  /** Of the account's own devices. */
  isSenderRevoked?: boolean;
}

/** A message set aside until its chat is up to date. */
export interface HeldSend {
  chatId: string;
  messageId: string;
  clientEventId: string;
  /** The service may have taken the event, so that it must be asked before the message is sent as another one. */
  mayHaveArrived?: true;
  /** It only changes another message. */
  isAction?: boolean;
}

/** An encrypted message that waits to be accepted by the service. */
export interface OfferedSend extends Omit<PendingSend, 'beforeState' | 'deferredEnvelopes' | 'firstEventId'> {
  draftVersion?: PendingAttachmentUpload['draftVersion'];
  attachmentObjectIds?: string[];
}

export type OfferedCommit = Omit<PendingCommit, 'beforeState'>;

/** The position of the next event in a roster. */
export interface RosterPlace {
  version: number;
  previousHash: string;
}

/** This device's request for the account's trust and history. */
export type LocalTransferRequest = Omit<TransferPending, 'privateKey'>;

export interface TransferState {
  pending: LocalTransferRequest | null;
  /** The transfer whose history has been imported, while the service still has to be informed. */
  restored: string | null;
  /** Requested with a scanned code, so nothing has to be typed. */
  qr?: true;
}

interface TransferBinding {
  id: string;
  binding: string;
  ephemeralPublicKey: string;
}

/** A transfer request as listed by the service. */
export type ListedRequest = TransferRequestFields & { qrLoginRequestId?: string | null };

export interface RecoveryStatus {
  configured: boolean;
  /** The user has written the code down. */
  confirmed: boolean;
  /** Of the last backup that this device has made or merged. */
  version: number;
  dirty: boolean;
  pending: RecoverySnapshotUpload | null;
  chatIds: string[];
  checkpoints: ByChat<RecoveryChatCheckpoint>;
}

/** A backup from the page, with the account's roster to verify it. */
export type SnapshotInput = RecoverySnapshot & { roster: DeviceRoster };

/** A draft as listed by the service. */
export interface ListedDraft {
  chatId: string;
  revision: number;
  value?: unknown;
}

/** The service's data about the group event that a copy belongs to. */
export interface DeferredEvent extends ApplicationRouting {
  kind: string;
  sequence: number;
  epoch: number;
  clientEventId: string;
  senderDeviceId: string;
  bytes: string;
  createdAt: string;
  attachmentObjectIds?: string[] | null;
}

export interface DeferredImport {
  chatId: string;
  context: DeferredContext;
  envelope: DeferredEnvelope;
  event: DeferredEvent;
  state: GroupPolicyState & { admissionSequences?: Record<string, unknown> };
  rosters: readonly (DeviceRoster & { canRead?: boolean })[];
  /** Both as for `ReceivedEvent`. */
  skipInvalid?: boolean;
  isSenderUndecided?: boolean;
}

/** What this device believes of an account, with its roster as it is now. */
export type ContactObservation = ContactView & { checkpoint: RosterCheckpoint };

interface GroupPlace {
  chatId: string;
  groupId: string;
  generation: number;
}

/** Of a chat with messages that aren't shown before the user believes their sender's new keys. */
interface Withheld {
  /** When the first of them was sent. */
  withheldSince?: string;
}

/**
 * Everything that the page may request from an account's protected store: keys, messages, trust and all pending
 * operations. Changes are stored before the result is returned. Operations of one account run one after another, and
 * throw an error code when they refuse.
 */
export interface StoreOperations {
  // This device

  /** The account's first request makes the device's identity. */
  identity(): Promise<DeviceIdentity>;
  /** Signs a request to the service; the ids are only used for measurements. */
  device_proof(input: {
    bytes: string;
    expectedDeviceId?: string;
    expectedPublicKey?: string;
    messageId?: string;
    clientEventId?: string;
  }): Promise<{ id: string; signature: string }>;
  /** Accepts and returns base64: for a list of texts, a list of signatures. */
  sign(input: { bytes: string | readonly string[] }): Promise<{ signature: string; signatures?: string[] }>;
  bootstrap_bind(input: OwnBootstrap): Promise<{ bound: true }>;
  bootstrap_status(): Promise<{ pending: OwnBootstrap | null }>;
  bootstrap_confirm(input: { eventHash: string }): Promise<{ confirmed: true }>;
  /**
   * A new identity for a device that was revoked. After an account reset on another device everything that is stored here
   * goes, which the user has to confirm.
   */
  prepare_reenrollment(input: {
    expectedId: string;
    expectedPublicKey: string;
    roster: DeviceRoster;
    confirmHistoryLoss?: boolean;
  }): Promise<DeviceIdentity>;

  // Keys by which others can add this device, and its signing key

  /** `lastExpiry` is when the newest one runs out, in seconds since the epoch. */
  key_package_refs(): Promise<{ refs: string[]; lastExpiry: number }>;
  key_package(input: {
    identity: string;
    ttlSeconds: number;
    retainedRefs?: string[];
  }): Promise<{ keyPackage: string }>;
  pending_key_package(): Promise<{ pending: PendingKeyPackage | null }>;
  prepare_key_package(input: {
    ttlSeconds: number;
    retainedRefs: string[];
  }): Promise<{ pending: PendingKeyPackage }>;
  ack_key_package(input: { id: string }): Promise<{ acknowledged: true }>;
  credential_rotation(): Promise<{ pending: CredentialRotation | null }>;
  prepare_credential_rotation(input: RosterPlace): Promise<{ pending: CredentialRotation }>;
  rebase_credential_rotation(input: RosterPlace): Promise<{ pending: CredentialRotation }>;
  activate_credential_rotation(input: { eventHash: string; publicKey: string }): Promise<{ activated: true }>;
  finish_credential_rotation(): Promise<{ completed: true }>;

  // Groups

  create_group(input: {
    chatId: string;
    identity: string;
    /** The chat's present group, if it has come to its end. */
    replacedGroupId?: string | undefined;
  }): Promise<{ groupId: string }>;
  add_member(input: {
    chatId: string;
    keyPackage: string;
    targetDeviceId: string;
    expectedEpoch?: number;
  }): Promise<{ commit: string; welcome: string }>;
  remove_member(input: {
    chatId: string;
    targetDeviceId: string;
    expectedEpoch?: number;
  }): Promise<{ commit: string }>;
  join(input: {
    chatId: string;
    welcome: string;
    sequence: number;
    expectedGroupId: string;
    expectedEpoch: number;
    allowedMembers: AllowedDevices;
  }): Promise<object>;
  inspect_commit(input: {
    chatId: string;
    commit: string;
    sequence: number;
    expectedEpoch: number;
  }): Promise<{ senderDeviceId: string }>;
  apply_commit(input: {
    chatId: string;
    commit: string;
    sequence: number;
    expectedEpoch: number;
    allowedMembers: AllowedDevices;
    expectedSenderDeviceId: string;
  }): Promise<{ senderDeviceId: string }>;
  get_checkpoint(input: { chatId: string }): Promise<LocalCheckpoint>;
  checkpoint(input: {
    chatId: string;
    sequence: number;
    expectedEpoch?: number;
    recoveryBootstrap?: boolean;
  }): Promise<object>;
  group_status(input: { chatId: string }): Promise<{ epoch: number; leafRefresh: LeafRefresh[] }>;
  members(input: { chatId: string }): Promise<{ members: GroupMemberKey[] }>;
  /** The membership accepted by the service. */
  get_committed_members(input: { chatId: string }): Promise<{ members?: GroupMemberKey[] }>;
  prepare_commit(input: {
    chatId: string;
    membershipAction: PendingCommit['membershipAction'];
    targetDeviceId: string;
    keyPackage?: string;
    keyPackageId?: string;
    refreshWelcomeId?: string;
    /** For a commit that brings a device into the group. */
    allowedMembers?: AllowedDevices;
    clientEventId: string;
    expectedSequence: number;
    expectedEpoch: number;
    expectedRosterVersions: Record<string, number>;
  }): Promise<{ pending: OfferedCommit }>;
  /** What is on its way now or, of the given chat, also what is set aside. */
  pending_commit(input?: { chatId: string }): Promise<{ pending: OfferedCommit | null }>;
  ack_commit(input: {
    chatId: string;
    clientEventId: string;
    sequence: number;
    epoch: number;
    createdAt?: string;
  }): Promise<{ sequence: number }>;
  abort_commit(input: { chatId: string; clientEventId: string }): Promise<{ aborted: true }>;

  // Messages on their way in

  receive(input: ReceivedEvent): Promise<{ payload: ApplicationPayload | null; senderDeviceId: string }>;
  /** For stores that write the whole record each time: one write for several messages. */
  receive_batch(input: {
    chatId: string;
    events: readonly ReceivedEvent[];
  }): Promise<{ payloads: (ApplicationPayload | null)[] }>;
  bind_history_owners(input: {
    chatId: string;
    owners: Record<string, string>;
    undecided: readonly string[];
  }): Promise<{ bound: true }>;
  /** The rows that have changed since an earlier revision; all of them for null. */
  get_history(input: { chatId: string; since: string | null }): Promise<HistoryChanges & Withheld>;
  get_history(input: {
    previewChatIds: readonly string[];
  }): Promise<{ previews: Record<string, HistoryMessage | null> }>;
  /** The newest messages alone. */
  get_history(input: { chatId: string; last: number }): Promise<{ messages: HistoryMessage[] } & Withheld>;
  /** The whole history, or one message of it. */
  get_history(input: { chatId: string; messageId?: string }): Promise<{ messages: HistoryMessage[] }>;
  get_history(input: {
    chatId?: string;
    messageId?: string;
    last?: number;
    since?: string | null;
    previewChatIds?: readonly string[];
  }): Promise<
    HistoryChanges | { previews: Record<string, HistoryMessage | null> } | { messages: HistoryMessage[] }
  >;

  /** Those of the chats that this device knows as protected. */
  protected_chats(input: { chatIds: readonly string[] }): Promise<{ chatIds: string[] }>;
  /**
   * The other persons of chats of two, as far as they are known here. `told` are the chats, with whom the service names for each;
   * null for a group. `doubles` are those that it gives to somebody with whom there is another one.
   */
  chat_partners(input: {
    told: Readonly<Record<string, string | null>>;
  }): Promise<{ partners: Record<string, string>; doubles: string[] }>;
  /**
   * Whoever takes part in a chat of two in which something was written stays its partner, also on the account's other devices. With
   * `isChosen` the user is writing to them now; that fails if it is known as the chat of somebody else.
   */
  note_partner(input: { chatId: string; partnerId: string; isChosen?: boolean }): Promise<{ noted: boolean }>;

  /** The user has left them; `now` is the service's time. */
  chats_left(input: { chatIds: readonly string[]; now: number }): Promise<{ noted: true }>;
  /** `chatIds` are all chats that the user is in. */
  forget_left_groups(input: { chatIds: readonly string[]; now: number }): Promise<{ done: true }>;

  // Messages on their way out

  /** Encrypts without storing anything. */
  send(input: {
    chatId: string;
    payload: ApplicationPayload;
    expectedEpoch?: number;
  }): Promise<{ bytes: string }>;
  prepare_send(input: {
    chatId: string;
    payload: ApplicationPayload;
    messageId: string;
    clientEventId: string;
    expectedSequence: number;
    expectedEpoch: number;
  }): Promise<{ pending: Omit<OfferedSend, 'payload'> }>;
  /** What is on its way now or, of the given chat, also what is set aside. */
  pending_send(input?: { chatId: string }): Promise<{ pending: OfferedSend | null }>;
  ack_send(input: {
    chatId: string;
    clientEventId: string;
    sequence: number;
    createdAt?: string;
  }): Promise<{ sequence: number }>;
  /** Sets the message aside, to be encrypted again. */
  abort_send(input: { chatId: string; clientEventId: string }): Promise<{ deferred: true }>;
  /** Only for drafts, which are not stored. With `mayArrive` the service may still accept it. */
  drop_send(input: {
    chatId: string;
    clientEventId: string;
    mayArrive?: boolean;
  }): Promise<{ dropped: true }>;
  /** Such a draft has been accepted after all. */
  pass_dropped_send(input: {
    chatId: string;
    clientEventId: string;
    sequence: number;
    epoch: number;
  }): Promise<{ sequence: number }>;
  /** Of the given chat, or what an earlier version has left. */
  deferred_send(input?: { chatId: string }): Promise<{ deferred: HeldSend | null }>;
  prepare_deferred_send(input: {
    chatId: string;
    clientEventId: string;
    expectedSequence: number;
    expectedEpoch: number;
  }): Promise<{ pending: Omit<OfferedSend, 'payload'> }>;
  /** With `isUnencrypted` only files that are still going up, whose ids it returns, and no message that may have arrived. */
  cancel_local_send(input: {
    chatId: string;
    clientEventId: string;
    isUnencrypted?: boolean;
  }): Promise<{ cancelled: boolean; objectIds?: string[] }>;
  /** The event holds up no other chat from now on. */
  set_aside(input: { chatId: string; clientEventId: string }): Promise<{ setAside: boolean }>;
  /** Back to where it was before it was set aside. */
  take_up(input: { chatId: string }): Promise<{ takenUp: boolean }>;
  /** The chats that wait with something else than files. */
  set_aside_chats(): Promise<{ chatIds: string[] }>;
  get_initial_send(input: { chatId: string }): Promise<{ initial: InitialSend | null }>;
  save_initial_send(
    input: { chatId: string; partnerId: string } & Omit<InitialSend, 'messageId' | 'partnerId'> & {
        messageId?: string;
      },
  ): Promise<{ initial: InitialSend }>;
  clear_initial_send(input: { chatId: string; messageId: string }): Promise<{ cleared: true }>;

  attachment_upload_status(input: { chatId: string }): Promise<{
    pending: Pick<PendingAttachmentUpload, 'chatId' | 'messageId' | 'clientEventId'> | null;
  }>;
  attachment_uploads(): Promise<{ uploads: Pick<PendingAttachmentUpload, 'chatId' | 'messageId'>[] }>;
  attachment_upload_bind(input: {
    messageId: string;
    clientEventId: string;
  }): Promise<{ clientEventId: string }>;
  /** With the ciphertext of every object. */
  attachment_upload_get(input: { chatId: string }): Promise<{ pending: PendingAttachmentUpload | null }>;
  attachment_upload_set(input: {
    pending: PendingAttachmentUpload;
  }): Promise<{ pending: Pick<PendingAttachmentUpload, 'messageId'> }>;
  attachment_upload_clear(input: { messageId: string }): Promise<{ cleared: true }>;

  outbox_list(): Promise<{ items: OutboxItem[] }>;
  outbox_put(input: { item: Omit<OutboxItem, 'order' | 'state'> }): Promise<{ item: OutboxItem }>;
  outbox_patch(input: { id: string; patch: Partial<OutboxItem> }): Promise<{ item: OutboxItem }>;
  outbox_remove(input: { id: string }): Promise<{ removed: boolean }>;

  // Drafts

  get_draft_payload(input: {
    chatId: string;
  }): Promise<{ saved: NonNullable<CryptoRecord['draftPayloads']>[string] | null }>;
  get_draft_journal(): Promise<{ journal: Record<string, unknown> }>;
  set_draft_journal(input: {
    chatId: string;
    entry: { server: { chatId: string }; dirty: boolean; local: { text: string } | null };
  }): Promise<{ saved: true }>;

  // History from the time before this device was in a group

  deferred_cursor(input: {
    chatId: string;
    groupId?: string;
    generation?: number;
  }): Promise<{ sequence: number }>;
  deferred_import(input: DeferredImport): Promise<{ sequence: number }>;
  /** The copies for devices that will join later, as an event was first posted with them. `deferred_send` is something else. */
  deferred_send_read(input: {
    chatId: string;
    clientEventId: string;
  }): Promise<{ envelopes?: DeferredEnvelope[] }>;
  deferred_send_bind(input: {
    chatId: string;
    clientEventId: string;
    bytes: string;
    envelopes: DeferredEnvelope[];
  }): Promise<{ envelopes: DeferredEnvelope[] }>;
  deferred_ack_pending(input: GroupPlace): Promise<{
    pending: Omit<GroupPlace & { sequence: number }, 'chatId'> | null;
  }>;
  deferred_ack(input: GroupPlace & { sequence: number }): Promise<{ acknowledgedSequence: number }>;

  // Trust in others

  /** What this device has accepted: a user's devices, a chat's group, and participants admitted again after a reset. */
  get_trust(input: {
    peerUserId: `group-policy:${string}`;
  }): Promise<{ checkpoint: PinnedGroupPolicy | null }>;
  get_trust(input: {
    peerUserId: `reset-admission:${string}`;
  }): Promise<{ checkpoint: ResetAdmission | null }>;
  get_trust(input: { peerUserId: string }): Promise<{ checkpoint: RosterCheckpoint | null }>;
  set_trust(input: {
    peerUserId: string;
    checkpoint: RosterCheckpoint | PinnedGroupPolicy | ResetAdmission;
  }): Promise<{ saved: true }>;
  /** `isCurrent`: the service stays with this roster, though it has once said otherwise. */
  contact_observe(input: { roster: DeviceRoster; isCurrent?: boolean }): Promise<ContactObservation>;
  /** In one step. Null stands for what is refused: asked for alone, the store says why. */
  contact_observe_all(input: {
    rosters: readonly DeviceRoster[];
  }): Promise<{ observed: (ContactObservation | null)[]; mark: string }>;
  /** As long as it is the mark that came with them, the same rosters would be observed as they were. */
  contact_observe_mark(): Promise<{ mark: string }>;
  contact_view(input: { targetUserId: string }): Promise<ContactView & Partial<SafetyNumber>>;
  contact_views(input: {
    targetUserIds: readonly string[];
  }): Promise<{ views: (ContactView & Partial<SafetyNumber>)[] }>;
  contact_accept_unverified(input: {
    roster: DeviceRoster;
    targetUserId: string;
    payload: string;
  }): Promise<{ accepted: true; verified: false }>;
  contact_payload(input: {
    roster: DeviceRoster;
    targetUserId: string;
    payload: string;
    revision: number;
  }): Promise<{ pins: Record<string, ContactPin> }>;
  contact_pins(): Promise<{
    pins: Record<string, ContactPin>;
    published: { groupId: string; epoch: number; pins: string } | null;
  }>;

  // Backups

  /** The code is returned until the user has confirmed it. */
  recovery_init(): Promise<{ created: boolean; code?: string; verifier?: string; salt?: string }>;
  recovery_public_setup(input: RecoveryPublicKeys): Promise<{ configured: true }>;
  recovery_confirm(): Promise<{ confirmed: true }>;
  recovery_status(): Promise<RecoveryStatus>;
  recovery_device_key(input: { deviceId: string }): Promise<{ publicKey: string }>;
  recovery_certify(input: { identityFingerprint: string }): Promise<{ certified: true }>;
  /** Null when nothing has changed since the last backup. */
  recovery_prepare(input: {
    checkpoints?: ByChat<RecoveryChatCheckpoint>;
    draftRows?: readonly ListedDraft[];
    deviceKeys: Record<string, string>;
    recipientRosterVersion: number;
  }): Promise<{ pending: RecoverySnapshotUpload | null }>;
  recovery_attest(
    input: Pick<
      RecoverySnapshotUpload,
      'mutationId' | 'snapshotSignature' | 'authorizerDeviceId' | 'bindSignature'
    >,
  ): Promise<{ pending: RecoverySnapshotUpload }>;
  recovery_ack(input: { mutationId: string; digest: string; version: number }): Promise<{ saved: true }>;
  recovery_merge(input: SnapshotInput): Promise<{ merged: true; historyChanged: boolean }>;
  archive_chunk_get(input: {
    archiveId: string;
    chunk: ArchiveChunkDescriptor;
  }): Promise<{ ciphertext: string }>;
  archive_chunk_put(input: {
    archiveId: string;
    chunk: ArchiveChunkDescriptor;
    ciphertext: string;
  }): Promise<{ stored: true }>;
  archive_chunk_clear(input: { archiveId: string }): Promise<{ cleared: true }>;

  // Access with a code

  recovery_decrypt(input: SnapshotInput & { code: string }): Promise<{ decrypted: true }>;
  recovery_sign(input: { message: string }): Promise<{ signature: string }>;
  restore_pending(): Promise<{
    pending: Omit<RestorePending, 'keys' | 'content'> | null;
    lostGroupsOperation?: string;
  }>;
  restore_set_pending(input: { operationId: string; body: object }): Promise<{ saved: true }>;
  restore_complete(input: { operationId: string }): Promise<{ restored: true; chatIds?: string[] }>;
  restore_draft_plan(input: {
    rows: readonly ListedDraft[];
  }): Promise<{ plan: NonNullable<RestorePending['draftPlan']> }>;
  /** With `hasLostGroups` the operation is remembered for the groups that could not be brought back yet. */
  restore_finish(input: { operationId: string; hasLostGroups?: boolean }): Promise<{ completed: true }>;
  lost_groups_restored(input: { operationId: string }): Promise<{ completed: true }>;
  emergency_prepare(input: {
    code?: string;
    replace?: boolean;
    previousId?: string;
  }): Promise<{ set: EmergencyCodeSet; previousId?: string }>;
  emergency_pending(): Promise<{ set: EmergencyCodeSet | null; previousId?: string }>;
  emergency_ack(input: { id: string }): Promise<{ saved: true }>;
  emergency_codes(): Promise<{ codes: string[] | null }>;
  emergency_open(input: {
    code: string;
    set: EmergencyCodeSet;
    envelope: SnapshotInput;
  }): Promise<{ decrypted: true }>;
  emergency_discard(input: { id: string }): Promise<{ discarded: true }>;

  // A new identity for the account

  account_reset_prepare(): Promise<{ pending: AccountResetState }>;
  account_reset_identity(): Promise<DeviceIdentity>;
  account_reset_sign(input: { bytes: string }): Promise<{ signature: string }>;
  account_reset_challenge(input: {
    challenge: { operationId: string; rosterVersion: number; previousHash: string };
  }): Promise<{ saved: true }>;
  account_reset_confirm(input: { body: NonNullable<AccountResetState['body']> }): Promise<{ saved: true }>;
  account_reset_status(): Promise<{ pending: AccountResetState | null }>;
  account_reset_ack(input: {
    receipt: object;
    roster: DeviceRoster;
  }): Promise<{ completed: true; identity?: DeviceIdentity }>;
  account_reset_finish(input: { operationId: string; hasLostGroups?: boolean }): Promise<{ completed: true }>;
  account_reset_restart(input: { operationId: string; status: string }): Promise<{ cleared: true }>;

  // Transfer of the history to a new device

  transfer_create(input: {
    deviceId: string;
    publicKey: string;
    /** Shorter than usual, for a computer whose clock is ahead. */
    lifetimeMs?: number;
    /** The service's time, in place of the computer's. */
    now?: number;
    qrInvitation?: QrInvitation;
  }): Promise<{ pending: LocalTransferRequest }>;
  transfer_pending(): Promise<TransferState>;
  transfer_discard(input: { id: string }): Promise<{ discarded: true }>;
  transfer_approve(input: TransferBinding & { now?: number }): Promise<{ approved: true }>;
  transfer_check(input: TransferBinding): Promise<{ approved: true; qr?: true }>;
  transfer_seal(input: TransferBinding): Promise<TransferOffer>;
  transfer_open(input: { id: string; ciphertext: string; binding: string }): Promise<{ restored: true }>;
  transfer_complete(input: { id: string }): Promise<{ completed: true }>;
  transfer_cleanup(input: { activeIds: string[] }): Promise<{ removed: string[] }>;
  qr_invitation_create(input: {
    roster: DeviceRoster;
    deviceId: string;
    publicKey: string;
    loginRequestId?: string;
    now?: number;
  }): Promise<{ invitation: QrInvitation }>;
  qr_invitation_read(input: { now?: number }): Promise<{ invitation: QrInvitation | null }>;
  qr_invitation_cancel(): Promise<{ cancelled: true }>;
  qr_invitation_progress(): Promise<{ requestId: string | null }>;
  qr_request_check(input: { request: ListedRequest; now?: number }): Promise<{ matched: true }>;
  qr_request_approve(
    input: TransferBinding & { request: ListedRequest; now?: number },
  ): Promise<{ matched: true }>;
  qr_offer_verify(input: {
    id: string;
    binding: string;
    roster: DeviceRoster;
    authorizerDeviceId: string;
    payload: string;
    signature: string;
  }): Promise<{ verified: true }>;
  qr_login_status(): Promise<{ completedTransfer: string | null; confirmed: boolean }>;
  qr_login_invitation_cancel(input: { loginRequestId: string }): Promise<{ cancelled: true }>;
}

export type StoreOp = keyof StoreOperations;

/** The result of the operation; of several overloads, the last one. */
export type StoreResult<Op extends StoreOp> = Awaited<ReturnType<StoreOperations[Op]>>;

type InputOf<Op extends StoreOp> = NonNullable<Parameters<StoreOperations[Op]>[0]>;
type FieldsOf<Input> = Input extends unknown ? keyof Input : never;

/** The input as the store receives it. The page may be wrong, so the handler has to check every value. */
export type UncheckedInput<Op extends StoreOp = StoreOp> = StoreOp extends Op
  ? Readonly<Record<string, unknown>>
  : { readonly [Field in FieldsOf<InputOf<Op>>]?: unknown };

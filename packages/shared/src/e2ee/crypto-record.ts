import type { AttachmentEnvelope } from './attachment-envelope';
import type { ContactRecord } from './contact-trust';
import type { CredentialRotation } from './credential-rotation';
import type { DeferredEnvelope } from './deferred-history';
import type { EmergencyCodeSet } from './emergency-codes';
import type { ApplicationEvent, ApplicationPayload, ContentFormat, HistoryRecord } from './history-types';
import type { RecoveryKeys, RecoveryRoot } from './recovery-crypto';
import type { QrInvitation } from './recovery-qr';
import type { RosterCheckpoint } from './roster-trust';

export type ByChat<T> = Record<string, T>;

export interface PendingSend {
  chatId: string;
  clientEventId: string;
  messageId: string;
  payload: ApplicationPayload;
  /** The MLS message. */
  bytes: string;
  expectedSequence: number;
  expectedEpoch: number;
  /** The core's state before the encryption, needed to undo the send. */
  beforeState: string;
  deferredEnvelopes?: DeferredEnvelope[];
  /** For a message that was encrypted again: its first event id, which its sender uses for repeats. */
  firstEventId?: string;
}

/** A send that was undone and waits to be encrypted again. */
export interface DeferredSend extends Pick<PendingSend, 'chatId' | 'messageId' | 'payload' | 'firstEventId'> {
  /** The service may have taken its last event: the group was joined anew before that was known. */
  mayHaveArrived?: true;
}

export interface PendingCommit {
  chatId: string;
  clientEventId: string;
  bytes: string;
  welcome?: string;
  targetDeviceId: string;
  keyPackageId?: string;
  refreshWelcomeId?: string;
  membershipAction: 'add' | 'remove' | 'suspend' | 'update' | 'refresh';
  expectedRosterVersions?: Record<string, number>;
  expectedSequence: number;
  expectedEpoch: number;
  beforeState: string;
}

/** What a chat waits with while others go on. */
export interface SetAside {
  pendingSend?: PendingSend;
  pendingCommit?: PendingCommit;
  /** The group as it will be once the service has taken the event. Until then the state holds it as it was before. */
  group?: string;
  deferredSend?: DeferredSend;
  attachmentUpload?: PendingAttachmentUpload;
}

export interface PendingKeyPackage {
  id: string;
  bytes: string;
  ttlSeconds: number;
}

/** The first message of a chat whose protection is still being set up. */
export interface InitialSend {
  messageId: string;
  textSource: string;
  contentFormat: ContentFormat;
  messageData?: unknown;
  /** For whom alone it was written. Absent in messages of earlier versions. */
  partnerId?: string;
}

/** The other person of a chat of two. */
export interface ChatPartner {
  userId: string;
  /** The user has written to them first. Otherwise the service has said who it is, before anything was written. */
  isChosen?: true;
}

export interface PendingAttachmentUpload {
  chatId: string;
  messageId: string;
  /** Absent in uploads of earlier versions until one is bound. */
  clientEventId?: string;
  messageData?: unknown;
  textSource: string;
  contentFormat: ContentFormat;
  attachments: AttachmentEnvelope[];
  /**
   * Attachments and thumbnails in upload order. The stored record has no ciphertexts: they are in files of their own.
   */
  objects: { envelope: AttachmentEnvelope; ciphertext: string }[];
  draftVersion?: { revision: number; mutationId: string };
  /** For whom alone it is, in a chat of two. Absent in uploads of earlier versions. */
  partnerId?: string;
}

export interface OwnBootstrap {
  deviceId: string;
  publicKey: string;
  eventHash: string;
}

export interface TransferPending {
  id: string;
  nonce: string;
  ephemeralPublicKey: string;
  privateKey: string;
  expiresAt: string;
}

export interface TransferOffer {
  ciphertext: string;
  digest: string;
}

export interface RecoverySnapshotUpload extends RecoveryRoot {
  formatVersion: 2 | 3;
  baseVersion: number;
  recipientRosterVersion: number;
  /** Also the id of its archive. */
  mutationId: string;
  rootCertificate: string;
  digest: string;
  ciphertext: string;
  snapshotSignature?: string;
  authorizerDeviceId?: string;
  bindSignature?: string;
}

export interface RecoveryState {
  keys: RecoveryKeys;
  version: number;
  displayed: boolean;
  confirmed: boolean;
  dirty: boolean;
  /** Deleted once the user has confirmed that the code is written down. */
  onboardingCode?: string;
  contentHash?: string;
  pending?: RecoverySnapshotUpload & { contentHash: string };
}

export interface RecoveryDeviceKey {
  deviceId: string;
  publicKey: string;
  privateKey: string;
}

export interface RecoveryChatCheckpoint {
  groupId: string;
  sequence: number;
  generation: number;
}

export interface RestorePending {
  keys: RecoveryKeys;
  content?: unknown;
  version: number;
  operationId?: string;
  body?: Record<string, unknown>;
  phase?: 'imported';
  draftPlan?: { chatId: string; revision: number; mutationId: string }[];
}

export interface EmergencyCodesState {
  set: EmergencyCodeSet;
  codes: string[];
  /** The service has accepted the set. */
  published: boolean;
  /** The previous set on the service. */
  previousId?: string;
}

/** The QR invitation from which this device's own pending transfer was created. */
export interface TransferQrState {
  invitation: QrInvitation;
  requestBinding: string;
  binding?: string;
  payloadDigest?: string;
}

/** The QR invitation that this device offers. */
export interface QrInvitationState {
  invitation: QrInvitation;
  /** By this computer's own clock. Absent in those of earlier versions. */
  madeAt?: number;
  loginRequestId?: string;
  /** The transfer that was approved with it, if any. */
  requestId?: string;
  binding?: string;
}

export interface AccountResetState {
  operationId: string;
  challenge?: Record<string, unknown>;
  body?: { operationId: string; confirmHistoryLoss: true; signature: string };
  receipt?: Record<string, unknown>;
}

export interface DeviceIdentity {
  id: string;
  publicKey: string;
}

export interface DeferredHistoryCursor {
  groupId: string;
  generation: number;
  sequence: number;
  acknowledgedSequence?: number;
}

/** Data of one device identity, set aside when the installation is registered as a new device. */
export interface DeviceFields {
  deferredHistoryCursors?: ByChat<DeferredHistoryCursor>;
  pendingSend?: PendingSend;
  pendingCommit?: PendingCommit;
  /** This one and the next are of earlier versions; see `SetAside`. */
  deferredSend?: DeferredSend;
  attachmentUpload?: PendingAttachmentUpload;
  setAside?: ByChat<SetAside>;
  pendingKeyPackage?: PendingKeyPackage;
  credentialRotation?: CredentialRotation;
  recoveryDevice?: RecoveryDeviceKey;
  recovery?: RecoveryState;
  restorePending?: RestorePending;
  /**
   * The restore or reset that has brought this device in, as long as a chat that has lost all its members' devices still
   * needs a new group: the service allows that to nobody else.
   */
  lostGroupsOperation?: string;
  transferPending?: TransferPending;
  restoredTransfer?: string;
  completedTransfer?: string;
  transferOutgoing?: Record<string, TransferOffer>;
  /** Binding texts by transfer id. */
  transferApproved?: Record<string, string>;
  ownBootstrap?: OwnBootstrap;
}

export interface RetiredIdentity extends DeviceIdentity {
  secret: DeviceFields & { state?: string };
}

export interface LeftChat {
  /** Milliseconds since 1970. */
  leftAt: number;
  /** The last event that this device has taken in. */
  sequence: number;
}

/** All protected data that this installation stores for one account. */
export interface CryptoRecord extends DeviceIdentity, DeviceFields, HistoryRecord, ContactRecord {
  /** The state of the MLS core. */
  state: string;
  /** The last 100 acknowledged sends, oldest first, by client event id. */
  sendReceipts?: Record<string, { chatId: string; sequence: number }>;
  cancelledSendIds?: string[];
  /** Stored but not shown. */
  withheldMessages?: ByChat<ApplicationEvent[]>;
  initialSends?: ByChat<InitialSend>;
  /** Of the chats of two in which something was written. */
  partners?: ByChat<ChatPartner>;
  /** The user has left them on this device, which is still to forget their groups. */
  leftChats?: ByChat<LeftChat>;
  draftPayloads?: ByChat<{ clientEventId: string; payload: ApplicationPayload }>;
  /** Where drafts were stored before they had a file of their own. */
  draftJournal?: Record<string, unknown>;
  resetAdmissionCheckpoints?: Record<string, RosterCheckpoint>;
  recoveryCheckpoints?: ByChat<RecoveryChatCheckpoint>;
  emergencyCodes?: EmergencyCodesState;
  transferQr?: TransferQrState;
  qrInvitation?: QrInvitationState;
  transferQrApproved?: Record<string, true>;
  accountReset?: AccountResetState;
  accountResetIdentity?: DeviceIdentity & { state: string };
  retiredIdentities?: RetiredIdentity[];
  enrollmentFromDeviceId?: string;
}

import type { TransferRequest } from '../e2ee/devices/transfer-request';

export interface DeviceTrustState {
  /** A new recovery set, until the user has confirmed that it is saved. */
  readonly recoverySet: string;
  /** This device must be confirmed before it can read protected chats. */
  readonly needsTrust: boolean;
  /** The account's roster lists this device as active. */
  readonly deviceTrusted: boolean;
  /**
   * The service says that another device has given the account a new identity. Nothing connects this one before the user has
   * given up what it has stored.
   */
  readonly resetElsewhere: boolean;
  readonly connectOpen: boolean;
  readonly connectMethod: 'qr' | 'codes' | 'recovery';
  readonly revokeOpen: boolean;
  readonly saveConfirmOpen: boolean;

  readonly recoveryInput: string;
  readonly restoreConfirmOpen: boolean;
  /** A restore that the service has not confirmed yet: it goes on by itself, or ends unless the set is typed once more. */
  readonly openRestore: '' | 'goes on' | 'ended';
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
  /**
   * Why the last backup has failed: it waits for the service, that has answered with something that can't be true, or only
   * another device or the recovery set can open what is there.
   */
  readonly backupProblem: '' | 'waiting' | 'refused' | 'locked';
}

export const initialState: DeviceTrustState = {
  recoverySet: '',
  needsTrust: false,
  deviceTrusted: false,
  resetElsewhere: false,
  connectOpen: false,
  connectMethod: 'qr',
  revokeOpen: false,
  saveConfirmOpen: false,
  recoveryInput: '',
  restoreConfirmOpen: false,
  openRestore: '',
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
  backupProblem: '',
};

/**
 * Once another device has let this one in: its history is here or on the way. The answers to these questions would end the trust
 * in all other devices, or give the history up.
 */
export const admitted: Partial<DeviceTrustState> = { restoreConfirmOpen: false, accountResetOpen: false };

/** Once this device can read the account's history. */
export const connected: Partial<DeviceTrustState> = {
  ...admitted,
  needsTrust: false,
  connectOpen: false,
  outgoingRequest: null,
  recoveryInput: '',
  openRestore: '',
  resetChallengeReady: false,
  actionError: '',
  statusNote: '',
};

/** Once the user has let another device in. */
export const letIn = (isViaQr: boolean): Partial<DeviceTrustState> => ({
  incomingRequest: null,
  enteredRequestCode: '',
  transferPreparing: !isViaQr,
  transferCode: '',
  actionError: '',
});

import type { CryptoTransport } from './crypto-transport';

/**
 * What screens may ask of protected chats. Everything else of the protocol stays behind it: no screen builds a
 * transport, and tests of screens play this interface.
 */
export type ProtectedChats = Pick<
  CryptoTransport,
  // This device
  | 'registerFirstDevice'
  | 'ensureKeyPackage'
  | 'joinWelcomes'
  | 'bindPushInstallation'
  // Reading
  | 'history'
  | 'incrementalHistory'
  | 'localHistory'
  | 'localPreviews'
  | 'localContent'
  | 'searchLocal'
  | 'sharedLocal'
  // Writing
  | 'beginDirect'
  | 'resumeEnrollment'
  | 'send'
  | 'sendAttachments'
  | 'action'
  | 'forward'
  | 'pendingStatus'
  | 'cancelPending'
  // People and trust
  | 'contactStates'
  | 'verifyContact'
  | 'continueUnverified'
  | 'approveGroupReset'
  // Notifications
  | 'notification'
  | 'notificationContext'
>;

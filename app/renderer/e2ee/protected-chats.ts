import {
  DirectEnrollmentPending,
  deviceRevoked,
  isDeviceUnconfirmed,
} from '@nadri/shared/e2ee/enrollment-error';
import type { CryptoTransport } from './crypto-transport';

const OPERATIONS = [
  // This device
  'bindPushInstallation',
  // Reading
  'protectedAmong',
  'checkPartners',
  'history',
  'incrementalHistory',
  'localHistory',
  'recentHistory',
  'localPreviews',
  'latestMessage',
  'localContent',
  'sharedLocal',
  // Writing
  'beginDirect',
  'resumeEnrollment',
  'admitBeforeLeaving',
  'noteLeft',
  'send',
  'sendAttachments',
  'action',
  'forward',
  'sendCopy',
  'pendingStatus',
  'unsentMessages',
  'cancelPending',
  // People and trust
  'contactStates',
  'verifyContact',
  'continueUnverified',
  'approveGroupReset',
  // Notifications
  'notification',
  'notificationContext',
] as const satisfies readonly (keyof CryptoTransport)[];

/**
 * What screens may ask of protected chats. Everything else of the protocol stays behind it: no screen builds a
 * transport, and tests of screens play this interface.
 */
export type ProtectedChats = Pick<CryptoTransport, (typeof OPERATIONS)[number]>;

/** Every call gets a transport of its own, which remembers what it has read until the call is over. */
export function createProtectedChats(createTransport: () => CryptoTransport): ProtectedChats {
  const call = (name: (typeof OPERATIONS)[number]) => [
    name,
    async (...input: never[]) => {
      const transport = createTransport();
      try {
        return await (transport[name] as (...input: never[]) => unknown).apply(transport, input);
      } catch (error) {
        throw (await isForRevoked(transport, error)) ? new Error(deviceRevoked) : error;
      }
    },
  ];
  return Object.fromEntries(OPERATIONS.map(call)) as ProtectedChats;
}

/**
 * A new device goes on by itself once it is confirmed. On one that was taken out, somebody else may have written: all that fails
 * there is left to its user.
 */
async function isForRevoked(transport: CryptoTransport, error: unknown): Promise<boolean> {
  // The next try knows the chat.
  if (!isDeviceUnconfirmed(error) || error instanceof DirectEnrollmentPending) return false;
  return transport.isRevoked().catch(() => false);
}

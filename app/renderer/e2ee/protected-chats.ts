import {
  DirectEnrollmentPending,
  deviceRevoked,
  isDeviceUnconfirmed,
} from '@nadri/shared/e2ee/enrollment-error';
import type { CryptoTransport } from './crypto-transport';

/** Bring something to others, perhaps only when they are tried again. */
const SENDING = [
  'beginDirect',
  'resumeEnrollment',
  'send',
  'sendAttachments',
  'action',
  'forward',
  'sendCopy',
] as const;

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
  ...SENDING,
  'admitBeforeLeaving',
  'noteLeft',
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
    (...input: never[]) => {
      const transport = createTransport();
      const answer = (transport[name] as (...input: never[]) => Promise<unknown>).apply(transport, input);
      return isSending(name) ? answer.catch((error) => leaveToUser(transport, error)) : answer;
    },
  ];
  return Object.fromEntries(OPERATIONS.map(call)) as ProtectedChats;
}

const isSending = (name: string) => (SENDING as readonly string[]).includes(name);

/**
 * What fails on a new device goes out by itself once that is confirmed. On one that was taken out somebody else may have written it,
 * so the failure says that its user has to repeat it.
 */
async function leaveToUser(transport: CryptoTransport, error: unknown): Promise<never> {
  // With a new chat, the next try says it: this one names the chat.
  const isUnconfirmed = isDeviceUnconfirmed(error) && !(error instanceof DirectEnrollmentPending);
  const isRevoked = isUnconfirmed && (await transport.isRevoked().catch(() => false));
  throw isRevoked ? new Error(deviceRevoked) : error;
}

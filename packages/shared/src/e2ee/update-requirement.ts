/*
 * Turns an unknown value into a checked refusal notice, or undefined when anything in it does not
 * fit. The table of reasons is the single source: the reason type comes from its keys, and the
 * parser looks up the one capability that a reason may carry. The result is built anew, so extra
 * fields of the input are dropped.
 */
import { isPlainRecord } from '../values';

export const CAPABILITY_BY_REASON = {
  'deferred-history': 'deferred-history-v1',
  'ready-devices': 'ready-devices-v1',
  'identity-reset': 'account-reset-v2',
  'recovery-identity-reset': 'account-reset-v2',
  'account-identity-reset': 'account-reset-v2',
} as const;

export type UpdateReason = keyof typeof CAPABILITY_BY_REASON;

/** Why the service refuses an operation of protected chats for this version of the application. */
export interface UpdateRequirement {
  schemaVersion: 1;
  updateTarget: 'requesting-client';
  requiredCapability: (typeof CAPABILITY_BY_REASON)[UpdateReason];
  reason: UpdateReason;
  operation: string;
}

/**
 * Matches for example "POST /crypto/devices/:id"; digits, dots and a query string do not fit.
 */
const OPERATION = /^(?:GET|POST|PUT) \/crypto\/[A-Za-z:/-]+$/;
const LONGEST_OPERATION = 160;

function isUpdateReason(value: unknown): value is UpdateReason {
  // Own keys only: with "in", an inherited name such as "constructor" would pass as a reason.
  return typeof value === 'string' && Object.hasOwn(CAPABILITY_BY_REASON, value);
}

export function parseUpdateRequirement(value: unknown): UpdateRequirement | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { schemaVersion, updateTarget, requiredCapability, reason, operation } = value;
  if (schemaVersion !== 1 || updateTarget !== 'requesting-client' || !isUpdateReason(reason))
    return undefined;
  // Checked as a pair: "ready-devices" together with "account-reset-v2" is refused, though each is
  // valid alone.
  if (requiredCapability !== CAPABILITY_BY_REASON[reason]) return undefined;
  if (typeof operation !== 'string' || operation.length > LONGEST_OPERATION) return undefined;
  if (!OPERATION.test(operation)) return undefined;
  return {
    schemaVersion,
    updateTarget,
    requiredCapability: CAPABILITY_BY_REASON[reason],
    reason,
    operation,
  };
}

/**
 * Measures the steps of protected chats and keeps the last classified failures for developers. Nothing is sent
 * anywhere, and no error texts or secrets are recorded.
 */
export const KNOWN_CRYPTO_FAILURE_CODES = [
  'welcome_lifetime_expired',
  'welcome_key_package_missing',
  'join_failed',
  'commit_lifetime_expired',
  'commit_rejected',
  'message_rejected',
  'RECIPIENT_ADMISSION_PENDING',
  'SECURITY_CONTACT_IDENTITY_CHANGED',
  'SECURITY_GROUP_POLICY_BINDING',
  'SECURITY_UNTRUSTED_SENDER',
  'SECURITY_MLS_LOCAL_ROLLBACK',
] as const;

type KnownFailureCode = (typeof KNOWN_CRYPTO_FAILURE_CODES)[number];
export type CryptoFailureCode = KnownFailureCode | 'NETWORK' | `HTTP_${number}` | 'UNKNOWN';

export interface CryptoFailure {
  stage: string;
  code: CryptoFailureCode;
  at: number;
}

export interface CryptoTimingIds {
  chatId?: string | null;
  messageId?: string | null;
  clientEventId?: string | null;
}

export interface CryptoTimingReport extends CryptoTimingIds {
  stage: string;
  at: number;
  durationMs: number;
  ok: boolean;
  errorCode?: CryptoFailureCode;
}

interface DiagnosticsScope {
  __nadriCryptoFailures?: CryptoFailure[];
  __nadriCryptoTiming?: unknown;
}

const MAX_FAILURES = 64;
/**
 * Takes only statuses from 400 to 599, and only with the colon after them: "... 409: no" gives
 * 409, while a 302 gives no match.
 */
const API_FAILURE = /^Crypto API (?:GET|POST|PUT|DELETE) \S+ ([45]\d\d):/;
/**
 * Checks the length and the characters, not where the hyphens stand.
 */
const SAFE_ID = /^(?:self:)?[0-9a-f-]{36}$/i;
/**
 * The patterns are anchored and want the literal `:id`, so a stage with a real chat id in its path
 * is not recorded.
 */
const TRACED_STAGES = [
  /^core\.[a-z_]+$/,
  /^(?:send|sync)\.[a-z.-]+$/,
  /^app\.history\.load$/,
  /^(?:http|response|proof)\.(?:GET|POST|PUT) \/crypto\/chats\/:id\/(?:state|rosters|events|welcome-refreshes|enrollment\/claim|enrollment\/complete|key-packages\/consume)$/,
  /^(?:http|response|proof)\.(?:GET|POST|PUT) \/crypto\/welcomes(?:\/:id\/(?:ack|refresh))?$/,
];

const scope = () => globalThis as DiagnosticsScope;

/**
 * The first match wins: an exact `code` property, a known code within the message, the network
 * error's name, then the API status. A known code in the text of an API failure therefore hides
 * its HTTP status.
 */
export function cryptoFailureCode(error: unknown): CryptoFailureCode {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  const known = KNOWN_CRYPTO_FAILURE_CODES.find((candidate) => candidate === code);
  if (known) return known;
  const message = error instanceof Error ? error.message : '';
  const named = KNOWN_CRYPTO_FAILURE_CODES.find((candidate) => message.includes(candidate));
  if (named) return named;
  if (error instanceof Error && error.name === 'CryptoNetworkError') return 'NETWORK';
  const status = API_FAILURE.exec(message)?.[1];
  return status ? `HTTP_${Number(status)}` : 'UNKNOWN';
}

export function recordCryptoFailure(stage: string, error: unknown): void {
  try {
    if (!TRACED_STAGES.some((pattern) => pattern.test(stage))) return;
    const root = scope();
    root.__nadriCryptoFailures ??= [];
    const failures = root.__nadriCryptoFailures;
    failures.push({ stage, code: cryptoFailureCode(error), at: Date.now() });
    // Drops the oldest entries: with 65 it removes one. Below the limit the count is negative,
    // which `splice` takes as zero.
    failures.splice(0, failures.length - MAX_FAILURES);
  } catch {
    // Diagnostics must not affect the measured step.
  }
}

export type FinishCryptoTimer = (ok?: boolean, error?: unknown) => void;

/**
 * The hook is looked up once, at the start, so one that is installed during a step gets no report
 * of it. Without a hook the clock isn't read, but failures are still recorded.
 */
export function startCryptoTimer(stage: string, ids?: CryptoTimingIds): FinishCryptoTimer {
  const hook = scope().__nadriCryptoTiming;
  if (typeof hook !== 'function') {
    return (ok = true, error) => {
      if (!ok) recordCryptoFailure(stage, error);
    };
  }
  const started = performance.now();
  // `at` is in milliseconds since 1970. The duration comes from the monotonic clock alone, so a
  // change of the system time during the step doesn't distort it.
  const at = performance.timeOrigin + started;
  const safeIds = pickSafeIds(ids);
  return (ok = true, error) => {
    if (!ok) recordCryptoFailure(stage, error);
    try {
      const report: CryptoTimingReport = {
        stage,
        at,
        durationMs: performance.now() - started,
        ok,
        ...(!ok && { errorCode: cryptoFailureCode(error) }),
        ...safeIds,
      };
      hook(report);
    } catch {
      // An error in the hook must not make the measured step fail.
    }
  };
}

function pickSafeIds(ids: CryptoTimingIds = {}): CryptoTimingIds {
  // Naming the three fields keeps out other properties that an object may carry at run time. Null,
  // absent and unsuitable ids are left out of the result altogether.
  const { chatId, messageId, clientEventId } = ids;
  return Object.fromEntries(
    Object.entries({ chatId, messageId, clientEventId }).filter(
      ([, id]) => typeof id === 'string' && SAFE_ID.test(id),
    ),
  );
}

export async function withCryptoTiming<T>(
  stage: string,
  ids: CryptoTimingIds | undefined,
  step: () => Promise<T>,
): Promise<T> {
  const finish = startCryptoTimer(stage, ids);
  try {
    const result = await step();
    finish();
    return result;
  } catch (error) {
    // Finishing swallows errors of the hook and of the recording, so the caller gets the step's
    // own error, as the same object.
    finish(false, error);
    throw error;
  }
}

/*
 * Keeps the update state as one object that `patch` replaces and emits, and decides by stage and
 * elapsed time whether a check may begin. The caller asks `beginCheck`, runs the check itself when
 * the answer is true, and then reports the outcome through `available`, `notAvailable` or `error`.
 * Those three only patch the state, so receivers see every change in order of `revision`. Two
 * functions at the end turn an unknown error into a category and a short code.
 */
import type { DesktopUpdateState, UpdateCheckReason } from '../bridge/types';

/**
 * The defaults are in milliseconds and apply when the options leave out the matching interval.
 */
export const UPDATER_FOREGROUND_RECHECK_MS = 30 * 60 * 1000;
export const UPDATER_PERIODIC_RECHECK_MS = 4 * 60 * 60 * 1000;
export const UPDATER_ERROR_RETRY_MS = 30 * 1000;

export interface UpdaterLifecycleOptions {
  currentVersion: string;
  /** Checks that the user did not ask for open no dialog. */
  suppressAutomaticUi: boolean;
  emit: (state: DesktopUpdateState) => void;
  now?: () => number;
  foregroundRecheckMs?: number;
  periodicRecheckMs?: number;
  errorRetryMs?: number;
}

/** Fields given as undefined are removed. */
export type UpdateStatePatch = {
  [Field in Exclude<keyof DesktopUpdateState, 'revision'>]?: DesktopUpdateState[Field] | undefined;
};

/**
 * The keys are spelled out as undefined because `patch` removes such fields, whereas a key left
 * out would keep its old value.
 */
const NO_PROGRESS = {
  percent: undefined,
  transferred: undefined,
  total: undefined,
  bytesPerSecond: undefined,
};

/** Holds the one update state and decides when a check may begin. */
export class UpdaterLifecycle {
  private state: DesktopUpdateState;
  private lastCheckStartedAt: number | null = null;

  constructor(private readonly options: UpdaterLifecycleOptions) {
    this.state = { stage: 'idle', currentVersion: options.currentVersion, revision: 0 };
  }

  getState(): DesktopUpdateState {
    return this.state;
  }

  /**
   * A key given as undefined overrides the old value in the spread and is then filtered out, so `{
   * message: undefined }` erases the message. The revision rises by one from the old state even
   * when nothing else changed. The new state is stored before `emit`, so a receiver that calls
   * `getState` already finds it.
   */
  patch(changes: UpdateStatePatch): DesktopUpdateState {
    const fields = Object.entries({ ...this.state, ...changes }).filter(([, value]) => value !== undefined);
    this.state = {
      ...(Object.fromEntries(fields) as unknown as DesktopUpdateState),
      revision: this.state.revision + 1,
    };
    this.options.emit(this.state);
    return this.state;
  }

  /** True when a check may begin now; the state is then "checking". */
  beginCheck(reason: UpdateCheckReason): boolean {
    const { stage, notificationSuppressed } = this.state;
    // A download is left alone, even when the user asks for a check.
    if (stage === 'downloading') return false;
    if (stage === 'checking') {
      // The running check now counts as the user's own.
      if (reason === 'manual' && notificationSuppressed)
        this.patch({ checkReason: 'manual', notificationSuppressed: false });
      return false;
    }
    if (!this.shouldRecheck(reason)) return false;
    // The time is taken at the start of a check, so a check that fails counts toward the wait as
    // well.
    this.lastCheckStartedAt = this.now();
    // Only the old message is cleared here. A version found earlier stays in the state until an
    // outcome replaces it.
    this.patch({
      stage: 'checking',
      checkReason: reason,
      notificationSuppressed: this.options.suppressAutomaticUi && reason !== 'manual',
      message: undefined,
    });
    return true;
  }

  /**
   * Manual and startup checks ignore the clock. With the defaults, if a check began at 12:00:00
   * and failed, a foreground or periodic one may follow from 12:00:30; had it not failed, the
   * foreground one would wait until 12:30:00.
   */
  shouldRecheck(reason: UpdateCheckReason): boolean {
    if (reason === 'manual' || reason === 'startup' || this.lastCheckStartedAt === null) return true;
    const elapsed = this.now() - this.lastCheckStartedAt;
    if (this.state.stage === 'error') return elapsed >= (this.options.errorRetryMs ?? UPDATER_ERROR_RETRY_MS);
    return reason === 'periodic'
      ? elapsed >= (this.options.periodicRecheckMs ?? UPDATER_PERIODIC_RECHECK_MS)
      : elapsed >= (this.options.foregroundRecheckMs ?? UPDATER_FOREGROUND_RECHECK_MS);
  }

  available(
    availableVersion: string,
    releaseName: string | undefined,
    releaseNotes: string | undefined,
  ): DesktopUpdateState {
    return this.patch({
      stage: 'available',
      availableVersion,
      releaseName,
      releaseNotes,
      message: undefined,
      ...NO_PROGRESS,
    });
  }

  notAvailable(): DesktopUpdateState {
    return this.patch({
      stage: 'not-available',
      availableVersion: undefined,
      releaseName: undefined,
      releaseNotes: undefined,
      message: undefined,
      notificationSuppressed: false,
      ...NO_PROGRESS,
    });
  }

  /**
   * `notificationSuppressed` stays as `beginCheck` set it, so the error of an automatic check is
   * still marked as one.
   */
  error(message: string): DesktopUpdateState {
    return this.patch({ stage: 'error', message });
  }

  private now(): number {
    return (this.options.now ?? Date.now)();
  }
}

export type UpdaterErrorCategory = 'network' | 'integrity' | 'permission' | 'feed' | 'unknown';

/** The first that matches decides. */
const ERROR_CATEGORIES: [UpdaterErrorCategory, RegExp][] = [
  ['network', /net::|network|offline|econn|enotfound|dns|socket|timed?\s*out/],
  ['integrity', /sha|checksum|signature|integrity|blockmap/],
  ['permission', /eacces|eperm|permission|access denied/],
  ['feed', /404|403|manifest|latest\.yml|provider|feed|yaml/],
];

/**
 * Code and message are lowercased because the patterns are lowercase. A code of "ECONNRESET"
 * matches `econn` and gives "network". An error of null, or one without text, gives "unknown".
 */
export function categorizeUpdaterError(error: unknown): UpdaterErrorCategory {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  const text = [code, message].map((part) => (typeof part === 'string' ? part : '').toLowerCase()).join(' ');
  return ERROR_CATEGORIES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'unknown';
}

/**
 * Codes with spaces, slashes or more than 64 characters give undefined, so free text or a path
 * does not pass as a code.
 */
export function safeUpdaterErrorCode(error: unknown): string | undefined {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === 'string' && /^[A-Za-z0-9_.-]{1,64}$/.test(code) ? code : undefined;
}

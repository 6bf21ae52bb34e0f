import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '@nadri/shared/values';
import type { PostUpdateSummary } from '../bridge/types';
import { readJsonFile, writeJsonFile } from '../json-file';
import { createPostUpdateSummary } from './release-notes';

export interface DesktopVersionState {
  lastVersion: string;
  /** Present while the summary that starts from this version waits to be seen. */
  pendingSummaryFromVersion?: string;
}

/** The only version that ran before this file existed, and the next, which began it. */
const FIRST_UNRECORDED_VERSION = '0.1.8';
const FIRST_RECORDED_VERSION = '0.1.9';

/** "version-state.json" in the user data folder. */
export class VersionStateFile {
  constructor(private readonly userDataPath: string) {}

  readVersionState(): DesktopVersionState | null {
    const content = readJsonFile(this.path);
    if (!isPlainRecord(content) || typeof content['lastVersion'] !== 'string') return null;
    const { lastVersion, pendingSummaryFromVersion: pending } = content;
    return typeof pending === 'string'
      ? { lastVersion, pendingSummaryFromVersion: pending }
      : { lastVersion };
  }

  writeVersionState({ lastVersion, pendingSummaryFromVersion }: DesktopVersionState): void {
    try {
      writeJsonFile(this.path, { lastVersion, pendingSummaryFromVersion });
    } catch (error) {
      console.warn('[Updater] Failed to persist desktop version state', error);
    }
  }

  /** The summary to show at this start; it comes back at every start until `markSummarySeen`. */
  beginVersion(currentVersion: string): PostUpdateSummary | null {
    const previous = this.previousVersion(currentVersion);
    const summary = previous === null ? null : createPostUpdateSummary(previous, currentVersion);
    this.writeVersionState({
      lastVersion: currentVersion,
      ...(summary && { pendingSummaryFromVersion: summary.fromVersion }),
    });
    return summary;
  }

  markSummarySeen(currentVersion: string): void {
    this.writeVersionState({ lastVersion: currentVersion });
  }

  private get path(): string {
    return join(this.userDataPath, 'version-state.json');
  }

  private previousVersion(currentVersion: string): string | null {
    const stored = this.readVersionState();
    if (stored?.pendingSummaryFromVersion !== undefined) return stored.pendingSummaryFromVersion;
    if (stored) return stored.lastVersion === currentVersion ? null : stored.lastVersion;
    const hasRunBefore = existsSync(join(this.userDataPath, 'session.bin'));
    return currentVersion === FIRST_RECORDED_VERSION && hasRunBefore ? FIRST_UNRECORDED_VERSION : null;
  }
}

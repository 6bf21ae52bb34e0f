/*
 * Records which version of each legal document a user has accepted and derives from it whether
 * they may use the service. Accepting stores one row per user, code and version. The status
 * compares those rows with the current versions in LEGAL_DOCUMENTS, so a new version there changes
 * the answer without any change to the table.
 */
import { LEGAL_DOCUMENTS } from '@nadri/shared/legal/legal-documents';
import type { Database } from '../core/database';
import { badRequest } from '../core/http-error';
import { type Clock, isoTime } from '../core/time';

export const legalSchema = [
  `CREATE TABLE legalAcceptances (
    userId TEXT NOT NULL REFERENCES users (id), code TEXT NOT NULL, version TEXT NOT NULL,
    acceptedAt INTEGER NOT NULL, PRIMARY KEY (userId, code, version)
  ) WITHOUT ROWID`,
];

export const REQUIRED_CODES = LEGAL_DOCUMENTS.filter((document) => document.requiredForRegistration).map(
  ({ code }) => code,
);

/** Which documents each user has accepted, and in which version. */
export class LegalAcceptances {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /** Accepts the current versions. */
  accept(userId: string, codes: readonly string[]): void {
    for (const code of codes) {
      const document = LEGAL_DOCUMENTS.find((one) => one.code === code);
      if (!document) throw badRequest('Unknown document');
      // The primary key covers user, code and version, so accepting the same version again is
      // ignored and the first acceptedAt stays.
      this.database.run(
        'INSERT OR IGNORE INTO legalAcceptances (userId, code, version, acceptedAt) VALUES (?, ?, ?, ?)',
        userId,
        code,
        document.currentVersion,
        this.clock(),
      );
    }
  }

  status(userId: string) {
    const accepted = this.database.all<{ code: string; version: string; acceptedAt: number }>(
      'SELECT code, version, acceptedAt FROM legalAcceptances WHERE userId = ? ORDER BY acceptedAt DESC',
      userId,
    );
    const documents = LEGAL_DOCUMENTS.map((document) => {
      const ofCode = accepted.filter(({ code }) => code === document.code);
      const current = ofCode.find(({ version }) => version === document.currentVersion);
      // The rows come newest first, so without the current version this is the latest older one.
      const last = current ?? ofCode[0];
      // If version 1 was accepted and 2 is current, the status is 'reacceptance_required' when the
      // document demands it; otherwise it stays 'accepted' with acceptedVersion 1.
      const isOutdated = !current && last !== undefined && document.requiresReacceptance;
      const status = isOutdated ? 'reacceptance_required' : last ? 'accepted' : 'not_accepted';
      return {
        ...document,
        requiresReacceptance: isOutdated,
        status,
        acceptedVersion: last?.version ?? null,
        acceptedAt: isoTime(last?.acceptedAt ?? null),
      };
    });
    // An outdated acceptance counts as missing too, but only for documents that registration
    // requires.
    const missingRequiredCodes = documents
      .filter(({ requiredForRegistration, status }) => requiredForRegistration && status !== 'accepted')
      .map(({ code }) => code);
    return { canUseAuthenticatedRuntime: missingRequiredCodes.length === 0, missingRequiredCodes, documents };
  }
}

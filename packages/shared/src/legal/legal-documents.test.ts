/*
 * Ties the catalogue of legal documents to their texts: the codes must agree, and each hash and
 * versioned address must follow from its entry.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { LEGAL_DOCUMENTS } from './legal-documents';
import { LEGAL_TEXTS } from './legal-texts';

test('every document carries the hash of its published text and its links', () => {
  expect(LEGAL_DOCUMENTS.map((document) => document.code).sort()).toEqual(Object.keys(LEGAL_TEXTS).sort());
  for (const document of LEGAL_DOCUMENTS) {
    // Any edit to a text fails here until its contentHash is updated.
    expect(document.contentHash).toBe(createHash('sha256').update(LEGAL_TEXTS[document.code]).digest('hex'));
    expect(document.versionedUrl).toMatch(new RegExp(`/legal/${document.code}/${document.currentVersion}$`));
  }
});

/*
 * Holds the current version of each legal document and derives its web addresses. An entry states
 * its own facts and takes its three registration flags from one of two shared groups. When the
 * module loads, withLegalUrls adds the addresses to each entry, so no address is written by hand.
 */
import { PUBLIC_WEB_ORIGIN } from '../configuration';

export type LegalDocumentCode =
  | 'terms'
  | 'personal-data-consent'
  | 'privacy-policy'
  | 'acceptable-use'
  | 'data-subject-rights'
  | 'security-measures';

interface LegalDocumentVersion {
  /**
   * Any string here; CURRENT_VERSIONS narrows it to the known codes.
   */
  code: string;
  title: string;
  /**
   * Becomes the last segment of versionedUrl, so a new version also gets a new address.
   */
  currentVersion: string;
  /** Calendar date, YYYY-MM-DD. */
  effectiveAt: string;
  /** SHA-256 of the version's text, lower-case hexadecimal. */
  contentHash: string;
  requiredForRegistration: boolean;
  scenario: 'registration' | 'reference';
  requiresReacceptance: boolean;
}

export interface LegalDocument extends LegalDocumentVersion {
  /**
   * Stays the same from version to version, unlike versionedUrl.
   */
  currentUrl: string;
  versionedUrl: string;
}

/**
 * Code "terms" with version "1.1" gives the paths /legal/terms and /legal/terms/1.1. The type
 * parameter keeps the other fields of the argument, and its narrower code type, in the result.
 */
export function withLegalUrls<T extends { code: string; currentVersion: string }>(
  document: T,
): T & { currentUrl: string; versionedUrl: string } {
  const currentUrl = `${PUBLIC_WEB_ORIGIN}/legal/${document.code}`;
  return { ...document, currentUrl, versionedUrl: `${currentUrl}/${document.currentVersion}` };
}

/**
 * Without "as const" the scenario would widen to string and no longer fit the union in
 * LegalDocumentVersion.
 */
const REGISTRATION = {
  requiredForRegistration: true,
  scenario: 'registration',
  requiresReacceptance: true,
} as const;
const REFERENCE = {
  requiredForRegistration: false,
  scenario: 'reference',
  requiresReacceptance: false,
} as const;

/**
 * The intersection makes a misspelt code a type error, but a document left out of the list still
 * compiles. The contentHash has to change with the text, or the test beside this module fails.
 */
const CURRENT_VERSIONS: (LegalDocumentVersion & { code: LegalDocumentCode })[] = [
  {
    code: 'terms',
    title: 'Пользовательское соглашение',
    currentVersion: '1.1',
    effectiveAt: '2026-10-19',
    contentHash: 'ce76c0f11ea8a2333148adf2f9a5d2864f25cc177905c9fabf4e240dfd27172e',
    ...REGISTRATION,
  },
  {
    code: 'personal-data-consent',
    title: 'Согласие на обработку персональных данных',
    currentVersion: '1.1',
    effectiveAt: '2026-10-19',
    contentHash: 'cf9ebbbe01b4c787fbeb405201050a31d1e2ae80e7648e80d2591e8adf5363d8',
    ...REGISTRATION,
  },
  {
    code: 'privacy-policy',
    title: 'Политика обработки персональных данных',
    currentVersion: '1.1',
    effectiveAt: '2026-10-19',
    contentHash: '08890937e42ba06ba97758f13f676e7c4bc2c286833e4dc98e685a965b6c988c',
    ...REFERENCE,
  },
  {
    code: 'acceptable-use',
    title: 'Правила допустимого использования',
    currentVersion: '1.0',
    effectiveAt: '2026-08-02',
    contentHash: 'cf2ab9ed858863ed819f7e5b8970d93a370120e819a1f1292e7e0da0f2fa3e3c',
    ...REFERENCE,
  },
  {
    code: 'data-subject-rights',
    title: 'Права субъекта персональных данных',
    currentVersion: '1.1',
    effectiveAt: '2026-10-19',
    contentHash: '8536adc77bed71b8798c4b24cf883cd7dc0ebbbc5f9fc17ae1166efe4ede4b00',
    ...REFERENCE,
  },
  {
    code: 'security-measures',
    title: 'Реализованные меры безопасности',
    currentVersion: '1.1',
    effectiveAt: '2026-10-19',
    contentHash: '3c95e789c5cb878e72ff6805a97d797677b3443843215c5e8ddb7a1981d8aeeb',
    ...REFERENCE,
  },
];

/** The catalogue at build time; the running application gets the current one from the service. */
export const LEGAL_DOCUMENTS = CURRENT_VERSIONS.map((document) => withLegalUrls(document));

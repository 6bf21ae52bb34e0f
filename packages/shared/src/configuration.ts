/**
 * The application's fixed settings, shared by host, pages and packages.
 * A release build replaces the names below by texts. In a development run the first is a global: the host sets it
 * from `NADRI_API_ORIGIN` before it loads this module, and its bridge script hands the same value to every page.
 */
declare const __NADRI_API_ORIGIN__: string | undefined;
declare const __NADRI_WEB_ORIGIN__: string | undefined;
declare const __NADRI_PRIVACY_EMAIL__: string | undefined;

export const APP_VERSION = '1.3.12';

export const DEVELOPMENT_API_ORIGIN = 'http://127.0.0.1:3000';

/** Origin of the service's HTTP API and of its realtime socket, without a trailing slash. */
export const API_ORIGIN =
  typeof __NADRI_API_ORIGIN__ === 'string' ? __NADRI_API_ORIGIN__ : DEVELOPMENT_API_ORIGIN;

/** Public web address of the service, used in invite links and legal documents. */
export const PUBLIC_WEB_ORIGIN =
  typeof __NADRI_WEB_ORIGIN__ === 'string' ? __NADRI_WEB_ORIGIN__ : 'https://nadri.example';

/** Where people write about their data, and the only address that the host opens a mail to. */
export const PRIVACY_CONTACT_EMAIL =
  typeof __NADRI_PRIVACY_EMAIL__ === 'string' ? __NADRI_PRIVACY_EMAIL__ : 'privacy@nadri.example';

/** The service's web domain: its web application, API and meetings live on it or on names below it. */
export const SERVICE_DOMAIN = new URL(PUBLIC_WEB_ORIGIN).hostname.replace(/^(?:web|app|www)\./, '');

/** Where links to meetings lead. In development the service itself is there. */
export const MEETINGS_WEB_ORIGIN =
  typeof __NADRI_WEB_ORIGIN__ === 'string' ? `https://meet.${SERVICE_DOMAIN}` : API_ORIGIN;

/** Hosts whose https links can carry an invitation: the API origin's, the web application's and the API's own. */
export const SERVICE_HOSTS = {
  main: new URL(API_ORIGIN).hostname,
  webApp: new URL(PUBLIC_WEB_ORIGIN).hostname,
  api: `api.${SERVICE_DOMAIN}`,
} as const;

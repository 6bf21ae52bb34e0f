/**
 * The application's fixed settings, shared by host, pages and packages.
 * A release build replaces the two names below by texts. In a development run they are globals: the host sets them
 * from `NADRI_API_ORIGIN` before it loads this module, and its bridge script hands the same value to every page.
 */
declare const __NADRI_API_ORIGIN__: string | undefined;
declare const __NADRI_WEB_ORIGIN__: string | undefined;

export const APP_VERSION = '1.3.12';

export const DEVELOPMENT_API_ORIGIN = 'http://127.0.0.1:3000';

/** Origin of the service's HTTP API and of its realtime socket, without a trailing slash. */
export const API_ORIGIN =
  typeof __NADRI_API_ORIGIN__ === 'string' ? __NADRI_API_ORIGIN__ : DEVELOPMENT_API_ORIGIN;

/** Public web address of the service, used in invite links and legal documents. */
export const PUBLIC_WEB_ORIGIN =
  typeof __NADRI_WEB_ORIGIN__ === 'string' ? __NADRI_WEB_ORIGIN__ : 'https://nadri.example';

export const PRIVACY_CONTACT_EMAIL = 'privacy@nadri.example';

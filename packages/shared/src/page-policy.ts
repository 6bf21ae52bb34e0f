/**
 * Content-Security-Policy of our pages: only our own scripts run; the audio worklets are loaded from blob: addresses.
 */
export const PAGE_SECURITY_POLICY =
  "script-src 'self' 'wasm-unsafe-eval' blob:; object-src 'none'; base-uri 'none'";

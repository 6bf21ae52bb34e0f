/** Content-Security-Policy of our pages: only our own scripts run there; blob: carries the audio worklets. */
export const PAGE_SECURITY_POLICY =
  "script-src 'self' 'wasm-unsafe-eval' blob:; object-src 'none'; base-uri 'none'";

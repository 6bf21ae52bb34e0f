/**
 * Types a virtual module whose default export is a URL string.
 */
declare module 'virtual:rnnoise-wasm-url' {
  const url: string;
  export default url;
}

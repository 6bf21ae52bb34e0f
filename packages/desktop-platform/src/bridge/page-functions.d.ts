/**
 * Types of `#page/…` for the host, which sends these functions to pages as source text and never calls them. Their
 * own types need the DOM, which host code must not see.
 */
type PageFunction = () => void;
export const installBridge: PageFunction;
export const lockFrame: PageFunction;
export const installWindowFrame: PageFunction;
export const installMessageBox: PageFunction;

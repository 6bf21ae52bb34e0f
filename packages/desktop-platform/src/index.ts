export * from './create-platform';
export { BrowserNotFoundError } from './engine/find-browser';
export * from './platform';

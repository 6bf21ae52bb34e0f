/*
 * Announces once that its imports have loaded, then answers each block it receives with its markup
 * or null.
 */
import { highlightCode } from './highlight-code';

interface Scope {
  onmessage: ((event: MessageEvent<{ code: string; language: string }>) => void) | null;
  postMessage(answer: { markup: string | null } | 'ready'): void;
}

const scope = globalThis as unknown as Scope;
scope.onmessage = ({ data }) => scope.postMessage({ markup: highlightCode(data.code, data.language) });
scope.postMessage('ready');

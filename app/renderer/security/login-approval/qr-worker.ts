/*
 * Answers each picture sent to this worker with the text of its QR code, or null.
 */
import readQr from 'jsqr';

interface Scope {
  onmessage: ((event: MessageEvent<ImageData>) => void) | null;
  postMessage(text: string | null): void;
}

const scope = globalThis as unknown as Scope;
scope.onmessage = ({ data: { data, width, height } }) =>
  scope.postMessage(readQr(data, width, height)?.data ?? null);

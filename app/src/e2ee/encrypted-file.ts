import { type FileHandle, writeFile } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { MessageChannel } from 'node:worker_threads';
import type { SecretStore } from '@nadri/desktop-platform/platform';

/** Little enough that the memory for one slice serves the next: fresh memory costs more than encrypting. */
const ENCRYPTED_BYTES = 32 * 1024;
/** A few milliseconds' work. */
const DECRYPTED_AT_ONCE = 4 * 1024 * 1024;
/** Long enough that each way to the disk pays, short enough that the event thread is soon free again. */
const WRITTEN_BYTES = 256 * 1024;

/**
 * Writes what the secret store makes of the text into an empty file, slice by slice: a long text never lies in memory
 * encrypted, and other work goes on between the slices.
 */
export async function writeEncrypted(
  file: FileHandle,
  cipher: Pick<SecretStore, 'startEncryption'>,
  text: Iterable<Uint8Array>,
): Promise<void> {
  const encryption = cipher.startEncryption();
  function* encrypted() {
    yield Buffer.alloc(encryption.headLength);
    for (const slice of slices(text, ENCRYPTED_BYTES)) {
      const bytes = encryption.update(slice);
      yield bytes;
      release(bytes);
    }
  }
  await writeFile(file, slices(encrypted(), WRITTEN_BYTES));
  const head = encryption.finish();
  const { bytesWritten } = await file.write(head, 0, head.length, 0);
  if (bytesWritten !== head.length) throw new Error('The file could not be written whole');
}

/** Returns the text in UTF-8, which lies where the encrypted bytes were. Other work goes on between the slices. */
export async function decryptInPlace(
  bytes: Buffer,
  cipher: Pick<SecretStore, 'startDecryption' | 'headLength'>,
): Promise<Buffer> {
  const decryption = cipher.startDecryption(bytes.subarray(0, cipher.headLength));
  const text = bytes.subarray(cipher.headLength);
  for (let start = 0; start < text.length; start += ENCRYPTED_BYTES) {
    const piece = decryption.update(text.subarray(start, start + ENCRYPTED_BYTES));
    text.set(piece, start);
    release(piece);
    if (start % DECRYPTED_AT_ONCE === 0) await setImmediate();
  }
  decryption.finish();
  return text;
}

const { port1: nowhere, port2: end } = new MessageChannel();
end.close();

/**
 * Gives the memory back at once, by handing it over to nobody. Left to the garbage collector, a long record would make
 * it go through the whole heap at every write.
 */
function release({ buffer, byteLength }: Uint8Array): void {
  const isWhole = buffer.byteLength === byteLength;
  if (isWhole && buffer instanceof ArrayBuffer) nowhere.postMessage(null, [buffer]);
}

/** The pieces joined to slices of one length. Each is overwritten by the next. */
function* slices(pieces: Iterable<Uint8Array>, size: number): Iterable<Uint8Array> {
  const slice = Buffer.allocUnsafe(size);
  let length = 0;
  for (const piece of pieces) {
    let taken = 0;
    while (taken < piece.length) {
      const part = piece.subarray(taken, taken + size - length);
      slice.set(part, length);
      taken += part.length;
      length += part.length;
      if (length < size) break;
      yield slice;
      length = 0;
    }
  }
  if (length) yield slice.subarray(0, length);
}

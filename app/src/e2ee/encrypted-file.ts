import { type FileHandle, writeFile } from 'node:fs/promises';
import type { SecretStore } from '@nadri/desktop-platform/platform';

/** So little is encrypted at once that the memory it takes is used again: fresh memory costs more than encrypting. */
const ENCRYPTED_BYTES = 32 * 1024;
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
    for (const slice of slices(text, ENCRYPTED_BYTES)) yield encryption.update(slice);
  }
  await writeFile(file, slices(encrypted(), WRITTEN_BYTES));
  const head = encryption.finish();
  const { bytesWritten } = await file.write(head, 0, head.length, 0);
  if (bytesWritten !== head.length) throw new Error('The file could not be written whole');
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

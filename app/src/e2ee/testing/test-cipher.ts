/*
 * Encrypts with AES-256-GCM and puts a head of 28 bytes, the IV and then the tag, before the
 * ciphertext. The string methods are built on the streaming ones, so both share one format. The
 * tag exists only once all the data has passed, so a writer gets the head last, while a reader
 * needs it first.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SecretCipher } from '../desktop-encrypted-json-store';

const KEY = Buffer.alloc(32, 7);
const IV_LENGTH = 12;
const HEAD_LENGTH = IV_LENGTH + 16;

/** Stands for the operating system's secret store: real encryption under a key that every test process knows. */
export class TestCipher implements SecretCipher {
  available = true;
  readonly headLength = HEAD_LENGTH;

  isEncryptionAvailable(): boolean {
    return this.available;
  }

  encryptString(text: string): Buffer {
    const encryption = this.startEncryption();
    const encrypted = encryption.update(Buffer.from(text));
    return Buffer.concat([encryption.finish(), encrypted]);
  }

  startEncryption() {
    const iv = randomBytes(IV_LENGTH);
    const cipher = createCipheriv('aes-256-gcm', KEY, iv);
    return {
      headLength: HEAD_LENGTH,
      update: (piece: Uint8Array) => cipher.update(piece),
      // `final` must come before `getAuthTag`, which throws otherwise.
      finish() {
        cipher.final();
        return Buffer.concat([iv, cipher.getAuthTag()]);
      },
    };
  }

  decryptString(data: Uint8Array): string {
    const decryption = this.startDecryption(data.subarray(0, HEAD_LENGTH));
    const text = decryption.update(data.subarray(HEAD_LENGTH));
    // Throws when the tag doesn't match, so no altered text is returned.
    decryption.finish();
    return text.toString('utf8');
  }

  startDecryption(head: Uint8Array) {
    const decipher = createDecipheriv('aes-256-gcm', KEY, head.subarray(0, IV_LENGTH));
    decipher.setAuthTag(head.subarray(IV_LENGTH));
    return {
      // Pieces come out unverified; only `finish` tells whether they were genuine.
      update: (piece: Uint8Array) => decipher.update(piece),
      finish: () => void decipher.final(),
    };
  }
}

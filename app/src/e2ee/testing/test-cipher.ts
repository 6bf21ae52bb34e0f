import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SecretCipher } from '../desktop-encrypted-json-store';

const KEY = Buffer.alloc(32, 7);
const IV_LENGTH = 12;
const HEAD_LENGTH = IV_LENGTH + 16;

/** Stands for the operating system's secret store: real encryption under a key that every test process knows. */
export class TestCipher implements SecretCipher {
  available = true;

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
      finish() {
        cipher.final();
        return Buffer.concat([iv, cipher.getAuthTag()]);
      },
    };
  }

  decryptString(data: Uint8Array): string {
    const decipher = createDecipheriv('aes-256-gcm', KEY, data.subarray(0, IV_LENGTH));
    decipher.setAuthTag(data.subarray(IV_LENGTH, HEAD_LENGTH));
    const text = decipher.update(data.subarray(HEAD_LENGTH));
    decipher.final();
    return text.toString('utf8');
  }
}

import { type Bytes, utf8 } from '@nadri/shared/e2ee/encoding';

/** A text as the browser's database keeps it. */
export interface Sealed {
  iv: Bytes;
  ciphertext: ArrayBuffer;
}

/** The browser keeps the key: scripts can use it, but never read it. */
export const createStorageKey = (): Promise<CryptoKey> =>
  crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);

/** What was sealed for one place can't be opened at another. */
export async function seal(key: CryptoKey, place: string, text: string): Promise<Sealed> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const ciphertext = await crypto.subtle.encrypt(cipher(iv, place), key, utf8(text));
  return { iv, ciphertext };
}

export async function unseal(key: CryptoKey, place: string, { iv, ciphertext }: Sealed): Promise<string> {
  return new TextDecoder().decode(await crypto.subtle.decrypt(cipher(iv, place), key, ciphertext));
}

const cipher = (iv: Bytes, place: string) => ({ name: 'AES-GCM', iv, additionalData: utf8(place) });

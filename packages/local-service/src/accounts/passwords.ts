/*
 * Hashes passwords with scrypt and checks them against the stored text, which holds salt and key
 * in base64 with a colon between them. The cost isn't part of that text, so verifying needs the
 * same cost as hashing did.
 */
import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);

const KEY_BYTES = 32;
/** Each attempt takes about 50 ms and 32 MiB. */
export const PASSWORD_COST = 2 ** 15;
/**
 * The memory needed is about 128 * N * r bytes, 32 MiB for N = 2 ** 15. A cost of 2 ** 16 would
 * exceed maxmem and fail.
 */
const costOf = (cost: number): ScryptOptions => ({ N: cost, r: 8, p: 1, maxmem: 64 * 1024 * 1024 });

export async function hashPassword(password: string, cost: number): Promise<string> {
  const salt = randomBytes(16);
  const key = await derive(password, salt, KEY_BYTES, costOf(cost));
  return `${salt.toString('base64')}:${key.toString('base64')}`;
}

/** Takes as long for an unknown account, so that the duration doesn't reveal who has one. */
export async function verifyPassword(
  password: string,
  hash: string | undefined,
  cost: number,
): Promise<boolean> {
  const [salt = '', key = ''] = (hash ?? UNKNOWN_ACCOUNT).split(':');
  const derived = await derive(password, Buffer.from(salt, 'base64'), KEY_BYTES, costOf(cost));
  const expected = Buffer.from(key, 'base64');
  // timingSafeEqual throws on different lengths, so they are compared first.
  return expected.length === derived.length && timingSafeEqual(derived, expected) && hash !== undefined;
}

const UNKNOWN_ACCOUNT = `${randomBytes(16).toString('base64')}:${randomBytes(KEY_BYTES).toString('base64')}`;

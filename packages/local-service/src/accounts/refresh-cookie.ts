import type { FastifyReply } from 'fastify';
import type { TokenPair } from '../core/sessions';
import { DAY, SECOND } from '../core/time';

export const REFRESH_COOKIE = 'nadri-refresh';
/** A browser that isn't used for so long is signed out. */
export const COOKIE_LIFETIME = 90 * DAY;

/** A browser keeps the refresh token where scripts can't read it. Returns what they get. */
export function keepInCookie(reply: FastifyReply, { accessToken, refreshToken }: TokenPair): TokenPair {
  setCookie(reply, refreshToken, COOKIE_LIFETIME);
  return { accessToken, refreshToken: '' };
}

export const forgetCookie = (reply: FastifyReply) => setCookie(reply, '', 0);

function setCookie(reply: FastifyReply, value: string, lifetime: number): void {
  const age = lifetime / SECOND;
  reply.header(
    'Set-Cookie',
    `${REFRESH_COOKIE}=${value}; Max-Age=${age}; Path=/auth; HttpOnly; SameSite=Strict`,
  );
}

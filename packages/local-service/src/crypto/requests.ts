/*
 * Reads what crypto routes need from a request: the position to continue from and the client's
 * announced features. A missing feature becomes an error with status 426 that tells the client
 * which capability it lacks.
 */
import {
  CAPABILITY_BY_REASON,
  type UpdateReason,
  type UpdateRequirement,
} from '@nadri/shared/e2ee/update-requirement';
import type { FastifyRequest } from 'fastify';
import { badRequest, HttpError } from '../core/http-error';

/** The last event that the client has: `?afterSequence=N`. */
export function readSequence(request: FastifyRequest): number {
  const { afterSequence = '0' } = request.query as { afterSequence?: string };
  const sequence = Number(afterSequence);
  // Number alone would accept "1e3" or "0x10", so the text must consist of digits. The second test
  // refuses values above 2^53 - 1, which would be rounded.
  if (!/^\d+$/.test(afterSequence) || !Number.isSafeInteger(sequence)) {
    throw badRequest('afterSequence must be a whole number');
  }
  return sequence;
}

/** The optional protocol features that the client supports. */
export function capabilitiesOf(request: FastifyRequest): ReadonlySet<string> {
  const announced = String(request.headers['x-nadri-crypto-capabilities'] ?? '');
  return new Set(announced.split(',').map((name) => name.trim()));
}

/** Informs an older client that it must be updated. */
export function requireCapability(request: FastifyRequest, reason: UpdateReason): void {
  const requiredCapability = CAPABILITY_BY_REASON[reason];
  if (capabilitiesOf(request).has(requiredCapability)) return;
  // Parameter names are replaced in the route's pattern, not in the actual URL: "/chats/:chatId/x"
  // is reported as "/chats/:id/x", without a real id.
  const route = (request.routeOptions.url ?? '').replaceAll(/:[A-Za-z]+/g, ':id');
  throw new HttpError(426, 'Client update required', {
    code: 'CLIENT_UPDATE_REQUIRED',
    updateRequirement: {
      schemaVersion: 1,
      updateTarget: 'requesting-client',
      reason,
      requiredCapability,
      operation: `${request.method} ${route}`,
    } satisfies UpdateRequirement,
  });
}

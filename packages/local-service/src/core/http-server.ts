import { promisify } from 'node:util';
import { constants, gzip } from 'node:zlib';
import cors from '@fastify/cors';
import multipart from '@fastify/multipart';
import fastify, { type FastifyInstance, type FastifyReply, type FastifyRequest } from 'fastify';
import type { CorsRules } from './cors';
import { badRequest, HttpError, unauthorized } from './http-error';
import type { Caller, Sessions } from './sessions';

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Needs no access token. */
    public?: boolean;
  }
  interface FastifyRequest {
    caller: Caller | null;
    /** The JSON body as it arrived, for signatures over its bytes. */
    rawBody: Buffer | null;
  }
}

const MIB = 1024 * 1024;
/** Routes with larger bodies set their own `bodyLimit`. */
const JSON_BODY_LIMIT = MIB;
const LONGEST_PATH_PART = 512;
/** A field can be a megabyte long, and all of a form are in memory at the same time. */
const MOST_FORM_FIELDS = 20;

/** Compressing shorter responses would save almost nothing. */
const COMPRESSED_FROM = 8 * 1024;
const FASTEST = { level: constants.Z_BEST_SPEED };
const compress = promisify(gzip);

/** Everything common to all requests: authentication, reading bodies, and the form of errors. */
export async function createHttpServer(corsRules: CorsRules, sessions: Sessions): Promise<FastifyInstance> {
  const http = fastify({
    bodyLimit: JSON_BODY_LIMIT,
    forceCloseConnections: true,
    routerOptions: { maxParamLength: LONGEST_PATH_PART },
  });
  await http.register(cors, corsRules);
  await http.register(multipart, { throwFileSizeLimit: false, limits: { fields: MOST_FORM_FIELDS } });

  http.decorateRequest('caller', null);
  http.decorateRequest('rawBody', null);
  http.addHook('onRequest', async (request, reply) => {
    reply.header('Cache-Control', 'no-store');
    if (request.routeOptions.config.public || request.is404) return;
    request.caller = identify(request, sessions);
  });

  http.addHook('onSend', async (request, reply, payload) => {
    if (typeof payload !== 'string') return payload;
    // Measuring a long Russian text takes Node many times longer than encoding it.
    const bytes = Buffer.from(payload);
    if (bytes.length < COMPRESSED_FROM) return bytes;
    reply.header('Vary', [reply.getHeader('Vary'), 'Accept-Encoding'].flat().filter(Boolean).join(', '));
    if (!/\bgzip\b/.test(request.headers['accept-encoding'] ?? '')) return bytes;
    reply.header('Content-Encoding', 'gzip');
    return compress(bytes, FASTEST);
  });

  // Clients also set the JSON type on requests without a body.
  http.removeContentTypeParser('application/json');
  http.addContentTypeParser('application/json', { parseAs: 'buffer' }, (request, body, done) => {
    request.rawBody = body as Buffer;
    if (body.length === 0) return done(null, undefined);
    try {
      done(null, JSON.parse(body.toString()));
    } catch {
      done(badRequest('The request body is not JSON'));
    }
  });
  // Files are stored while they arrive.
  http.addContentTypeParser('application/octet-stream', (_request, body, done) => done(null, body));

  http.setNotFoundHandler((_request, reply) => {
    reply.code(404).send({ statusCode: 404, message: 'Not found' });
  });
  http.setErrorHandler((error: Error & { statusCode?: number }, request, reply) => {
    if (error instanceof HttpError) {
      const message = error.text === undefined ? {} : { message: error.text };
      return reply.code(error.status).send({ statusCode: error.status, ...message, ...error.details });
    }
    // The client has disconnected, so no response is possible.
    if (request.raw.destroyed && !request.raw.complete) return reply.code(400).send();
    const status = error.statusCode ?? 500;
    if (status < 500) return reply.code(status).send({ statusCode: status, message: error.message });
    console.error(`${request.method} ${request.routeOptions.url ?? '(no route)'} failed:`, error);
    return reply.code(status).send({ statusCode: status, message: 'Internal server error' });
  });
  return http;
}

/** For public routes that also accept a token. */
export function identify(request: FastifyRequest, sessions: Sessions): Caller {
  const [, token] = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '') ?? [];
  return sessions.verify(token);
}

/** The signed-in user behind a request. */
export function callerOf(request: FastifyRequest): Caller {
  if (!request.caller) throw unauthorized();
  return request.caller;
}

/** Where the caller reaches the service, which need not be where it listens. */
export function originOf(request: FastifyRequest): string {
  return `${request.protocol}://${request.host}`;
}

/**
 * Answers 304 to whoever has the answer with this tag already. Pages of another origin say so in a header of their own: with
 * "If-None-Match", browsers ask each time whether they may send it.
 */
export function unlessKnown<T>(
  { headers }: FastifyRequest,
  reply: FastifyReply,
  tag: string,
  answer: () => T,
) {
  reply.header('ETag', tag);
  const known = headers['x-nadri-known'] ?? headers['if-none-match'];
  return known === tag ? reply.code(304).send() : answer();
}

/** A part of the path, such as an id. */
export function pathPart(request: FastifyRequest, name: string): string {
  return (request.params as Record<string, string>)[name] ?? '';
}

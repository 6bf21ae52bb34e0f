import { Readable } from 'node:stream';
import type { FastifyReply, FastifyRequest } from 'fastify';
import { notFound } from './http-error';
import type { ObjectStore } from './object-store';

interface Presentation {
  contentType: string;
  /** The file name of a download; without one the file is shown in place. */
  downloadName?: string;
}

/** Sends a stored file, or the part of it that a player requests. */
export function sendObject(
  request: FastifyRequest,
  reply: FastifyReply,
  objects: ObjectStore,
  name: string,
  { contentType, downloadName }: Presentation,
): FastifyReply {
  const size = objects.size(name);
  if (size === null) throw notFound('Attachment file is unavailable');
  const range = readRange(request.headers.range, size);
  if (range === 'unsatisfiable') {
    return reply.code(416).header('Content-Range', `bytes */${size}`).send({ statusCode: 416 });
  }

  reply.header('Accept-Ranges', 'bytes').header('X-Content-Type-Options', 'nosniff').type(contentType);
  // A picture may contain scripts. They must not run when it is opened directly.
  reply.header('Content-Security-Policy', "default-src 'none'; style-src 'unsafe-inline'; sandbox");
  if (downloadName !== undefined) {
    const encoded = encodeURIComponent(downloadName).replace(
      /['()*]/g,
      (c) => `%${c.charCodeAt(0).toString(16)}`,
    );
    reply.header('Content-Disposition', `attachment; filename*=UTF-8''${encoded}`);
  }

  const { start, end } = range ?? { start: 0, end: size - 1 };
  if (range) reply.code(206).header('Content-Range', `bytes ${start}-${end}/${size}`);
  reply.header('Content-Length', end - start + 1);
  const isEmpty = size === 0 || request.method === 'HEAD';
  return reply.send(isEmpty ? Readable.from([]) : objects.read(name, { start, end }));
}

/** Supports a single range, as media players send it. For anything else the whole file is sent. */
function readRange(header: string | undefined, size: number) {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (first === undefined || last === undefined || (!first && !last)) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start > end || start >= size ? 'unsatisfiable' : { start, end };
}

import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { PAGE_SECURITY_POLICY } from '@nadri/shared/page-policy';
import type { FastifyReply } from 'fastify';
import { notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import type { Family } from '../service';

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.webmanifest': 'application/manifest+json',
  '.woff2': 'font/woff2',
};
const TEXT = /^text|json|svg/;
/** Nothing outside the folder and no hidden files. */
const FILE_PATH = /^(?:[\w-][\w.-]*\/)*[\w-][\w.-]*$/;

/**
 * The pages of the browser edition. They are served from the service's own address because their cookie only works
 * there.
 */
export const webPages: Family = {
  name: 'web',
  start({ http, settings }) {
    const { webFolder } = settings;
    if (!webFolder) return undefined;
    const send = async (reply: FastifyReply, path: string) => {
      const type = CONTENT_TYPES[extname(path)];
      const file = type && FILE_PATH.test(path) && (await readFile(join(webFolder, path)).catch(() => null));
      if (!file) throw notFound('Not found');
      reply
        .type(type)
        .header('Content-Security-Policy', `${PAGE_SECURITY_POLICY}; frame-ancestors 'none'`)
        .header('X-Content-Type-Options', 'nosniff')
        .header('Referrer-Policy', 'same-origin')
        // The names of assets contain a hash of their content.
        .header(
          'Cache-Control',
          path.startsWith('assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
        );
      // Texts are compressed on their way.
      return reply.send(TEXT.test(type) ? file.toString() : file);
    };
    // All other routes of the service take precedence.
    http.get('/*', { config: { public: true } }, (request, reply) =>
      send(reply, pathPart(request, '*') || 'index.html'),
    );
    // The page finds out by itself whether there is such a meeting.
    http.get('/m/:link', { config: { public: true } }, (_request, reply) => send(reply, 'meeting.html'));
    http.get('/m/:link/', { config: { public: true } }, (request, reply) =>
      reply.redirect(`/m/${encodeURIComponent(pathPart(request, 'link'))}`),
    );
    return undefined;
  },
};

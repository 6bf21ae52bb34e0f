import { randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { packFrame, unpackFrame } from './frames';

/** Fixed and without a port, so that page storage outlives a restart. The engine is told where it leads. */
export const PAGE_HOST = 'nadri.localhost';
export const PAGE_ORIGIN = `http://${PAGE_HOST}`;

/** Path of the empty page that every window begins with; the window's own name follows. */
export const BLANK_PATH = '/.window/';
/** A page with nothing in it, for windows whose bridge script draws the content. */
export const EMPTY_PAGE = '.empty.html';
const EMPTY_HTML = '<!doctype html><html lang="ru"><meta charset="utf-8"><title>Nadri</title><body>';
const BRIDGE_PATH = '/.bridge/';
/** Synchronous calls bring their token in a header, since pages can read the addresses of their past requests. */
const SYNC_PATH = '/.bridge';
const TOKEN_HEADER = 'x-bridge-token';

/**
 * Bound of one message between page and host. It must hold a protected attachment of 32 MiB, which travels as base64
 * (43 MiB) together with its description.
 */
export const MAX_MESSAGE_BYTES = 64 * 1024 * 1024;

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.webm': 'video/webm',
  '.mp4': 'video/mp4',
  '.txt': 'text/plain; charset=utf-8',
};

/** The host's end of one window's bridge. */
export interface BridgePeer {
  onCall(channel: string, args: unknown[]): Promise<unknown>;
  onSend(channel: string, args: unknown[]): void;
  onSync(channel: string, args: unknown[]): unknown;
}

export interface PageFolders {
  pagesFolder: string;
  folders?: Record<string, string> | undefined;
  contentSecurityPolicy?: string | undefined;
}

type PageMessage =
  | [kind: 'send', channel: string, args: unknown[]]
  | [kind: 'call', id: number, channel: string, args: unknown[]];

function isPageMessage(value: unknown): value is PageMessage {
  if (!Array.isArray(value)) return false;
  const [kind, ...rest] = value;
  if (kind === 'call' && typeof rest.shift() !== 'number') return false;
  return (kind === 'call' || kind === 'send') && typeof rest[0] === 'string' && Array.isArray(rest[1]);
}

/** A window's line to its page. Events wait while the page is still loading. */
export class PageLine {
  readonly token = randomBytes(32).toString('hex');
  #socket: WebSocket | null = null;
  #waiting: Uint8Array[] = [];
  /** No page of ours was asked for yet, so nobody will ever read an event. */
  #expectsPage = false;

  constructor(readonly peer: BridgePeer) {}

  /** A new page load began: the old page reads nothing any more. */
  expectPage(): void {
    this.#expectsPage = true;
    this.#waiting = [];
    this.#socket?.terminate();
    this.#socket = null;
  }

  attach(socket: WebSocket): void {
    this.#socket?.terminate();
    this.#socket = socket;
    for (const frame of this.#waiting) socket.send(frame);
    this.#waiting = [];
    socket.on('message', (data) => this.#receive(socket, data as Buffer));
    socket.on('close', () => {
      if (this.#socket === socket) this.#socket = null;
    });
    // "close" follows; a page that breaks the connection opens a new one.
    socket.on('error', () => {});
  }

  sendEvent(channel: string, args: unknown[]): void {
    if (!this.#expectsPage) return;
    const frame = packFrame(['event', channel, args]);
    if (this.#socket) this.#socket.send(frame);
    else this.#waiting.push(frame);
  }

  close(): void {
    this.expectPage();
    this.#expectsPage = false;
  }

  #receive(socket: WebSocket, data: Buffer): void {
    let message: unknown;
    try {
      message = unpackFrame(data);
    } catch {
      // Refused below.
    }
    if (!isPageMessage(message)) {
      // Our own script sends no such thing: refuse those who do.
      socket.terminate();
      return;
    }
    if (message[0] === 'send') {
      this.peer.onSend(message[1], message[2]);
      return;
    }
    const [, id, channel, args] = message;
    this.peer
      .onCall(channel, args)
      .then((value) => packFrame(['answer', id, true, value]))
      .catch((error: unknown) =>
        packFrame(['answer', id, false, error instanceof Error ? error.message : String(error)]),
      )
      .then((frame) => socket.send(frame, () => {}));
  }
}

/** Serves the pages and their bridges on the loopback interface. */
export class PageServer {
  #server = createServer((request, response) => void this.#answer(request, response));
  #sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: MAX_MESSAGE_BYTES,
  });
  #lines = new Map<string, PageLine>();

  constructor(
    private readonly content: PageFolders,
    private readonly blankBackground: (name: string) => string | undefined,
  ) {}

  async listen(): Promise<number> {
    this.#server.on('upgrade', (request, socket, head) => {
      const path = request.url ?? '';
      const line = path.startsWith(BRIDGE_PATH) && this.#lines.get(path.slice(BRIDGE_PATH.length));
      if (!line || request.headers.origin !== PAGE_ORIGIN) {
        // Without a listener, a caller that breaks the connection would end this process.
        socket.on('error', () => {});
        socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
        return;
      }
      this.#sockets.handleUpgrade(request, socket, head, (opened) => line.attach(opened));
    });
    await new Promise<void>((done, fail) => {
      this.#server.once('error', fail).listen(0, '127.0.0.1', done);
    });
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    for (const socket of this.#sockets.clients) socket.terminate();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  addLine(line: PageLine): void {
    this.#lines.set(line.token, line);
  }

  removeLine(line: PageLine): void {
    this.#lines.delete(line.token);
    line.close();
  }

  /** Whether a page file exists that `loadPage` may show. */
  async hasPage(file: string): Promise<boolean> {
    return file === EMPTY_PAGE || (await this.#findFile(`/${file}`)) !== null;
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (request.headers.host !== PAGE_HOST) return void response.writeHead(421).end();
      if (request.url === SYNC_PATH) return await this.#answerSync(request, response);
      if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405).end();
      if (request.url?.startsWith(BLANK_PATH)) return this.#answerBlank(request.url, response);
      if (request.url === `/${EMPTY_PAGE}`) {
        response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
        return void response.end(EMPTY_HTML);
      }
      await this.#answerFile(request, response);
    } catch {
      if (!response.headersSent) response.writeHead(400);
      response.end();
    }
  }

  async #answerSync(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const line = this.#lines.get(String(request.headers[TOKEN_HEADER]));
    if (!line || request.method !== 'POST' || request.headers.origin !== PAGE_ORIGIN) {
      return void response.writeHead(403).end();
    }
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of request) {
      size += chunk.length;
      if (size > MAX_MESSAGE_BYTES) return void response.writeHead(413, { Connection: 'close' }).end();
      chunks.push(chunk);
    }
    const [channel, args] = unpackFrame(Buffer.concat(chunks)) as [string, unknown[]];
    response.writeHead(200, { 'Content-Type': 'application/octet-stream', 'Cache-Control': 'no-store' });
    response.end(packFrame(line.peer.onSync(channel, args)));
  }

  #answerBlank(url: string, response: ServerResponse): void {
    const background = this.blankBackground(url.slice(BLANK_PATH.length));
    if (background === undefined) return void response.writeHead(404).end();
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
    response.end(
      `<!doctype html><html lang="ru"><meta name="color-scheme" content="dark"><title>Nadri</title>` +
        `<body style="margin:0;background:${background}">`,
    );
  }

  async #answerFile(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = decodeURIComponent(new URL(request.url ?? '/', PAGE_ORIGIN).pathname);
    const found = await this.#findFile(path);
    if (!found) return void response.writeHead(404).end();
    const headers: Record<string, string | number> = {
      'Content-Type': CONTENT_TYPES[extname(found.file).toLowerCase()] ?? 'application/octet-stream',
      'Content-Length': found.size,
      'Cache-Control': 'no-cache',
      ETag: found.etag,
      'X-Content-Type-Options': 'nosniff',
      'Permissions-Policy': 'display-capture=(self)',
    };
    if (this.content.contentSecurityPolicy) {
      headers['Content-Security-Policy'] = this.content.contentSecurityPolicy;
    }
    if (request.headers['if-none-match'] === found.etag) return void response.writeHead(304, headers).end();
    response.writeHead(200, headers);
    if (request.method === 'HEAD') return void response.end();
    // On an error, or when the page goes away in the middle, this closes both.
    pipeline(createReadStream(found.file), response, () => {});
  }

  async #findFile(path: string): Promise<{ file: string; size: number; etag: string } | null> {
    const [, first = ''] = path.split('/');
    const shared = this.content.folders ?? {};
    const folder = Object.hasOwn(shared, first) ? shared[first] : undefined;
    const root = resolve(folder ?? this.content.pagesFolder);
    const file = resolve(join(root, folder ? path.slice(first.length + 2) : path));
    if (!file.startsWith(root + sep) || path.includes('\0')) return null;
    const status = await stat(file).catch(() => null);
    if (!status?.isFile()) return null;
    return { file, size: status.size, etag: `"${status.size}-${status.mtimeMs}"` };
  }
}

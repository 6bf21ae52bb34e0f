/*
 * Runs a real HTTP server on a free local port, so the code under test goes through the actual
 * network stack. The body of a request is read to its end and recorded in `requests` before
 * `respond` is asked for the answer. A test awaits `start`, may replace `respond` at any time, and
 * calls `close` when done.
 */
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface RecordedRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  body: string;
}

export interface Answer {
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
}

type Responder = (request: RecordedRequest) => Answer | Promise<Answer>;

/** An HTTP service on the loopback that records its requests and responds as the test says. */
export class RecordingService {
  readonly requests: RecordedRequest[] = [];
  respond: Responder = () => ({ body: {} });

  private constructor(private readonly server: Server) {}

  static async start(): Promise<RecordingService> {
    const server = createServer();
    const service = new RecordingService(server);
    server.on('request', async (incoming, outgoing) => {
      const chunks: Buffer[] = [];
      for await (const chunk of incoming) chunks.push(chunk);
      const request = {
        method: incoming.method ?? '',
        path: incoming.url ?? '',
        headers: incoming.headers,
        body: Buffer.concat(chunks).toString(),
      };
      service.requests.push(request);
      const { status = 200, body, headers } = await service.respond(request);
      outgoing.writeHead(status, headers);
      // Without a body, `JSON.stringify` gives undefined and the response ends empty.
      outgoing.end(typeof body === 'string' ? body : JSON.stringify(body));
    });
    // Port 0 lets the system choose; `origin` can name the port only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    return service;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  /** Method, path and JSON body of every request so far. */
  get summary(): unknown[] {
    // An empty body stays an empty string, on which `JSON.parse` would throw.
    return this.requests.map(({ method, path, body }) => [method, path, body && JSON.parse(body)]);
  }

  close(): void {
    this.server.closeAllConnections();
    this.server.close();
  }
}

import { vi } from 'vitest';
import { importNode } from './import-node';

interface NodeSocket {
  on(event: string, listener: (data: Uint8Array) => void): void;
  write(data: Uint8Array): void;
  destroy(): void;
}

interface NodeServer {
  listen(port: number, host: string, ready: () => void): void;
  address(): { port: number };
  close(): void;
}

interface Net {
  connect(port: number, host: string): NodeSocket;
  createServer(listener: (client: NodeSocket) => void): NodeServer;
}

/** A page's way to the service, which can die unnoticed, as when a computer changes from one network to another. */
export class Line {
  private readonly connections = new Set<{ client: NodeSocket; isDead: boolean; isDeaf: boolean }>();
  private lost = 0;

  private constructor(
    private readonly server: NodeServer,
    private readonly sockets: Set<NodeSocket>,
  ) {}

  static async to(serviceOrigin: string): Promise<Line> {
    const { connect, createServer } = await importNode<Net>('node:net');
    const sockets = new Set<NodeSocket>();
    const server = createServer((client) => {
      const service = connect(Number(new URL(serviceOrigin).port), '127.0.0.1');
      const connection = { client, isDead: false, isDeaf: false };
      line.connections.add(connection);
      const forward = (from: NodeSocket, to: NodeSocket, isLost: () => boolean) => {
        sockets.add(from);
        from.on('error', () => {});
        from.on('data', (data) => {
          if (isLost()) line.lost += 1;
          else to.write(data);
        });
        from.on('close', () => connection.isDead || to.destroy());
      };
      forward(client, service, () => connection.isDead);
      forward(service, client, () => connection.isDead || connection.isDeaf);
    });
    const line = new Line(server, sockets);
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    return line;
  }

  get origin(): string {
    return `http://127.0.0.1:${this.server.address().port}`;
  }

  /** From now on nothing gets through the open connections, or nothing from the service. Neither end knows. */
  die(lost: 'everything' | 'answers' = 'everything'): void {
    for (const connection of this.connections) {
      connection.isDeaf = true;
      connection.isDead = lost === 'everything';
    }
  }

  /** The computer finds its connections broken, after something was lost, and opens new ones. The service still waits. */
  async change(): Promise<void> {
    await vi.waitFor(() => {
      if (this.lost === 0) throw new Error('Nothing was lost yet');
    }, 30_000);
    this.die();
    for (const { client } of this.connections) client.destroy();
  }

  close(): void {
    for (const socket of this.sockets) socket.destroy();
    this.server.close();
  }
}

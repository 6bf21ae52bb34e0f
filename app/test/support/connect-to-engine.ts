import type { ConnectOverCDPTransport } from 'playwright-core';
import WebSocket from 'ws';

interface Command {
  id: number;
  method: string;
  sessionId?: string;
}

/** Playwright counts its commands from 1. */
const OWN_ID = 0;

/** Commands without effect on a page that does not tell of its requests. */
const ABOUT_REQUESTS = ['Fetch.enable', 'Network.emulateNetworkConditions'];

/**
 * Connects Playwright to the page engine at the address. Its own connection costs a tenth of what a started
 * application does: every message is compressed, and it hears of each request and each frame of a socket. Here a page
 * tells of its requests only once a test interferes with them, by a route for instance: `page.on('request')` alone
 * hears nothing.
 */
export async function connectToEngine(address: string): Promise<ConnectOverCDPTransport> {
  const about = (await (await fetch(`${address}/json/version`)).json()) as { webSocketDebuggerUrl: string };
  const socket = new WebSocket(about.webSocketDebuggerUrl, { perMessageDeflate: false });
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
  const transport: ConnectOverCDPTransport = {
    send(message) {
      const { id, method, sessionId } = message as Command;
      if (method === 'Network.enable') {
        setImmediate(() => transport.onmessage?.({ id, sessionId, result: {} }));
        return;
      }
      if (ABOUT_REQUESTS.includes(method)) {
        socket.send(JSON.stringify({ id: OWN_ID, sessionId, method: 'Network.enable' }));
      }
      socket.send(JSON.stringify(message));
    },
    close: () => socket.close(),
  };
  socket.on('message', (text) => {
    const message = JSON.parse(String(text));
    // One at a time: Playwright knows a new page only after it has dealt with the message that told of it.
    if (message.id !== OWN_ID) setImmediate(() => transport.onmessage?.(message));
  });
  socket.on('close', () => transport.onclose?.());
  return transport;
}

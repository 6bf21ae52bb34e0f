/*
 * Tests the host utilities against an in-memory platform, and the chat calls against a local HTTP
 * server that records what reaches it. The recorded addresses and requests show what got out, and
 * also that refused calls sent nothing.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PRIVACY_CONTACT_EMAIL } from '@nadri/shared/configuration';
import { expect, it } from 'vitest';
import type { HostContext } from '../host-services';
import { MemoryPlatform } from '../testing/memory-platform';
import { HostUtilities } from './host-utilities';
import { LegacyChats } from './legacy-chats';

/**
 * Gives each test its own platform, so `openedUrls` holds only what that test opened. The cast is
 * needed because the context has just the fields that `HostUtilities` takes.
 */
function utilities() {
  const platform = new MemoryPlatform('');
  const context = { platform, apiOrigin: 'http://127.0.0.1:9', mainWindow: () => null };
  return { platform, utilities: new HostUtilities(context as unknown as HostContext) };
}

// The second value is the address expected to be opened, or null for a refusal. The space that
// becomes "%20" shows that the parsed form is passed on, not the text as given.
it.each([
  ['https://nadri.example/a b', 'https://nadri.example/a%20b'],
  [`mailto:${PRIVACY_CONTACT_EMAIL}`, `mailto:${PRIVACY_CONTACT_EMAIL}`],
  [`mailto:${PRIVACY_CONTACT_EMAIL}?subject=x`, null],
  ['mailto:anna@example.com', null],
  ['file:///etc/passwd', null],
  ['data:text/html,x', null],
  ['nadri://user/anna', null],
])('opens outside: %s as %s', async (url, opened) => {
  const { platform, utilities: own } = utilities();
  const opening = own.openExternal(url);
  if (opened) await opening;
  else await expect(opening).rejects.toThrow('Недопустимый адрес ссылки');
  // A refused address must not have reached the platform either.
  expect(platform.openedUrls).toEqual(opened ? [opened] : []);
});

it('writes the recovery kit for its owner only', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'nadri-recovery-'));
  try {
    const path = join(folder, 'kit.txt');
    const { platform, utilities: own } = utilities();
    // The platform's own dialog yields no path here, which stands for a cancelled save. The next
    // line replaces it with one that picks the file.
    expect(await own.saveRecoveryFile('NADRI1-CODE')).toEqual({ saved: false });
    platform.dialogs.save = (async () => path) as never;
    expect(await own.saveRecoveryFile('NADRI1-CODE')).toEqual({ saved: true });
    expect(readFileSync(path, 'utf8')).toBe('Nadri recovery v1\nNADRI1-CODE\n');
  } finally {
    rmSync(folder, { recursive: true });
  }
});

it('keeps plain chat calls on the service, and chat ids in their place', async () => {
  const seen: unknown[] = [];
  const server = createServer((request, response) => {
    seen.push([request.method, request.url, request.headers.authorization]);
    // The answer is an error with a JSON body, so the first expectation also shows that such a
    // body is returned rather than thrown.
    response.writeHead(400).end('{"error":"no"}');
  });
  // Port 0 lets the system pick a free port. It is known only once the server listens, so the
  // origin is built after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const apiOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  let token: string | null = 'access';
  // The token is read through a function on each call, so setting the variable to null later signs
  // the same object out.
  const chats = new LegacyChats({ apiOrigin, accessToken: () => token });
  try {
    expect(await chats.messages('../users')).toEqual({ error: 'no' });
    await expect(chats.messages('..')).rejects.toThrow('Invalid request');
    await chats.sendRequest('/auth/check', null);
    // The first endpoint would lead to another host. The other two run into the port number, so
    // the address does not even parse; the errors differ, and no message is named.
    for (const endpoint of ['@other.example/', '.example/', 'auth']) {
      await expect(chats.sendRequest(endpoint, {})).rejects.toThrow();
    }
    token = null;
    expect(await chats.messages('1')).toEqual({ messages: [], hasMore: false });
    await expect(chats.sendMessage('1', 'Привет')).rejects.toThrow('No token');
    // Exactly two requests arrived: the id "..", the three endpoints and the calls without a token
    // were stopped before the network.
    expect(seen).toEqual([
      ['GET', '/chats/..%2Fusers/messages', 'Bearer access'],
      ['POST', '/auth/check', undefined],
    ]);
  } finally {
    // `fetch` may keep its connections open for reuse, and those would hold up the closing of the
    // server.
    server.closeAllConnections();
    server.close();
  }
});

/*
 * Runs one encrypted group across the spawned native program and a real browser page, to show that
 * the two builds understand each other. Each request to the program gets a process of its own,
 * with JSON on standard input and the reply on standard output; a request to the browser is
 * evaluated in the page, which imports the module from a small local server. Both ways rely on the
 * folder, server and page that beforeAll sets up.
 */
import { spawn } from 'node:child_process';
import { accessSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { buildCore } from '../build.mjs';
import { type Invoke, sharedGroup, TestDevice } from '../test/devices';

/**
 * In alphabetical order, since the recorded names are sorted before the comparison. Requests to
 * the browser are not recorded, so each operation has to be asked of the native program at least
 * once.
 */
const OPERATIONS = [
  'activate_signing_key',
  'add_member',
  'apply_commit',
  'checkpoint',
  'create_device',
  'create_group',
  'exchange_group',
  'get_checkpoint',
  'group_status',
  'inspect_commit',
  'join',
  'key_package',
  'key_package_refs',
  'members',
  'prepare_signing_key',
  'receive',
  'receive_some',
  'refresh_member',
  'remove_member',
  'retire_signing_key',
  'self_update',
  'send',
  'sign',
  'sign_next',
];
const chatId = 'c1d9e7c2-6f0f-4f0e-8a55-0c7a7d1c9a10';

let target: string;
let server: Server;
let browser: Browser;
let page: Page;

function runProgram(input: string): Promise<{ code: number | null; output: string }> {
  return new Promise((resolve, reject) => {
    const child = spawn(join(target, 'debug/nadri-mls-native'), { stdio: ['pipe', 'pipe', 'inherit'] });
    const chunks: Buffer[] = [];
    // Chunks stay raw until the end: a character of several bytes can be split between two of them
    // and would break if each were decoded alone.
    child.stdout.on('data', (chunk) => chunks.push(chunk));
    child.on('error', reject);
    // Unlike 'exit', 'close' comes after the output streams have ended, so no late chunk is lost.
    child.on('close', (code) => resolve({ code, output: Buffer.concat(chunks).toString('utf8') }));
    child.stdin.end(input);
  });
}

const used = new Set<string>();
const inProgram: Invoke = async (request) => {
  used.add(request.op);
  const { code, output } = await runProgram(JSON.stringify(request));
  expect(code).toBe(0);
  return JSON.parse(output);
};
/**
 * The request becomes a JSON literal within the script, and evaluate waits for the promise. The
 * path is resolved against the page's origin, so the page must have been opened from the local
 * server.
 */
const inBrowser: Invoke = (request) =>
  page.evaluate(`import('/core.js').then(({ invokeCore }) => invokeCore(${JSON.stringify(request)}))`);

/**
 * A path from the environment wins unchecked; an empty one counts as not set. Otherwise the order
 * of names goes before the order of folders: chromium in the last folder is preferred to
 * google-chrome in the first.
 */
function browserPath(): string {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  const candidates = names.flatMap((name) => folders.map((folder) => join(folder, name)));
  const isThere = (path: string) => {
    try {
      accessSync(path);
      return true;
    } catch {
      return false;
    }
  };
  const found = process.env['NADRI_BROWSER_PATH'] || candidates.find(isThere);
  if (!found) throw new Error('no browser found');
  return found;
}

beforeAll(async () => {
  target = mkdtempSync(join(tmpdir(), 'nadri-core-'));
  await buildCore(target);
  // Any other address gets an empty page, which is enough to give the browser an origin to import
  // from. The module needs a script content type, or the browser refuses to load it.
  server = createServer((request, response) => {
    const isModule = request.url === '/core.js';
    response.setHeader('Content-Type', isModule ? 'text/javascript' : 'text/html');
    response.end(isModule ? readFileSync(join(target, 'browser/nadri-e2ee-crypto.js')) : '<!doctype html>');
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  browser = await chromium.launch({ executablePath: browserPath(), timeout: 0 });
  page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
});

afterAll(async () => {
  await browser?.close();
  server?.close();
  rmSync(target, { recursive: true, force: true });
});

describe('the program', () => {
  it('talks with the browser module in one group, through every operation', async () => {
    const desktop = await TestDevice.create('desktop', inProgram);
    const web = await TestDevice.create('web', inBrowser);
    const phone = await TestDevice.create('phone', inProgram);
    let sequence = 0;
    const invite = async (inviter: TestDevice, guest: TestDevice, op = 'add_member') =>
      inviter.run(op, { chatId, keyPackage: await guest.keyPackage(), targetDeviceId: guest.id });
    // The speaker stores its checkpoint at the message's number before the listeners receive the
    // message under the same number.
    const say = async (speaker: TestDevice, listeners: TestDevice[]) => {
      const payload = { text: `от ${speaker.id} 👋` };
      const { bytes } = await speaker.run('send', { chatId, payload });
      sequence += 1;
      await speaker.run('checkpoint', { chatId, sequence });
      for (const listener of listeners) {
        const reply = await listener.run('receive', { chatId, bytes, sequence });
        expect([reply.payload, reply.senderDeviceId]).toEqual([payload, speaker.id]);
      }
    };

    await desktop.run('create_group', { chatId, identity: desktop.id });
    const first = await invite(desktop, web);
    await web.run('join', { chatId, welcome: first.welcome, sequence: ++sequence });
    await desktop.run('checkpoint', { chatId, sequence });
    const second = await invite(web, phone);
    sequence += 1;
    await web.run('checkpoint', { chatId, sequence });
    await desktop.run('inspect_commit', { chatId, commit: second.commit, sequence });
    await desktop.run('apply_commit', { chatId, commit: second.commit, sequence });
    await phone.run('join', { chatId, welcome: second.welcome, sequence });
    await say(desktop, [web, phone]);
    // Taken at number 3, before the browser's message moves the desktop to 4. Exchanging it in
    // must bring the checkpoint back to 3; exchanging the returned part in then restores the
    // present state for the rest of the test.
    const earlier = desktop.state;
    await say(web, [desktop, phone]);
    const { part } = await desktop.run('exchange_group', { chatId, other: earlier });
    expect((await desktop.run('get_checkpoint', { chatId })).sequence).toBe(sequence - 1);
    await desktop.run('exchange_group', { chatId, other: part });

    const { publicKey } = await desktop.run('prepare_signing_key');
    const bytes = Buffer.from('proof').toString('base64');
    const next = await desktop.run('sign_next', { bytes });
    await desktop.run('activate_signing_key', { publicKey });
    // Ed25519 signatures are deterministic, so equal ones show that the activated key is the one
    // that sign_next used.
    expect((await desktop.run('sign', { bytes })).signature).toBe(next.signature);
    const update = await desktop.run('self_update', { chatId });
    sequence += 1;
    await desktop.run('checkpoint', { chatId, sequence });
    await desktop.run('retire_signing_key', { publicKey: desktop.publicKey });
    for (const other of [web, phone])
      await other.run('apply_commit', { chatId, commit: update.commit, sequence });
    await say(desktop, [web, phone]);

    // The browser re-enters by a new welcome and does not apply the commit; the phone, whose place
    // stays as it was, has to.
    const refresh = await invite(desktop, web, 'refresh_member');
    sequence += 1;
    await desktop.run('checkpoint', { chatId, sequence });
    await phone.run('apply_commit', { chatId, commit: refresh.commit, sequence });
    await web.run('join', { chatId, welcome: refresh.welcome, sequence });
    await say(web, [desktop, phone]);

    const { commit } = await desktop.run('remove_member', { chatId, targetDeviceId: 'phone' });
    sequence += 1;
    await desktop.run('checkpoint', { chatId, sequence });
    await web.run('apply_commit', { chatId, commit, sequence });
    await say(web, [desktop]);

    const events: object[] = [];
    for (const text of ['раз', 'два']) {
      const { bytes } = await web.run('send', { chatId, payload: { text } });
      events.push({ chatId, bytes, sequence: ++sequence });
      await web.run('checkpoint', { chatId, sequence });
    }
    expect((await desktop.run('receive_some', { events })).opened).toEqual([
      { payload: { text: 'раз' }, senderDeviceId: 'web' },
      { payload: { text: 'два' }, senderDeviceId: 'web' },
    ]);

    const { members } = await desktop.run('members', { chatId });
    expect(members).toEqual((await web.run('members', { chatId })).members);
    expect(members.map(({ deviceId }: { deviceId: string }) => deviceId)).toEqual(['desktop', 'web']);
    const checkpoint = await desktop.run('get_checkpoint', { chatId });
    // The removal brought new keys of the desktop into the group, so only the other one has messages to count.
    expect(await web.run('get_checkpoint', { chatId })).toEqual({ ...checkpoint, applicationCount: 4 });
    // The desktop has sent nothing since its removal commit. The browser has sent four messages
    // since it rejoined: one before the removal, one after it and the two of the loop.
    expect(checkpoint.applicationCount).toBe(0);
    expect((await desktop.run('group_status', { chatId })).epoch).toBe(checkpoint.epoch);
    expect((await phone.run('key_package_refs')).refs).toEqual([]);
    expect([...used].sort()).toEqual(OPERATIONS);
  });

  it('takes and gives the longest messages', async () => {
    const [sender, receiver] = (await sharedGroup(chatId, ['a', 'b'], inProgram)) as [TestDevice, TestDevice];
    // Each letter takes two bytes in UTF-8, so about 2 MB of text have to come through the pipes
    // whole.
    const payload = { text: 'ж'.repeat(1_000_000) };
    const { bytes } = await sender.run('send', { chatId, payload });
    expect((await receiver.run('receive', { chatId, bytes, sequence: 2 })).payload).toEqual(payload);
  });

  // The first two inputs are not JSON; null parses but is no request. The exit code is 0 for each,
  // so a host has to look into the reply to notice the failure.
  it.each(['', '{"op":', 'null'])('responds to %j in order, too', async (input) => {
    const { code, output } = await runProgram(input);
    expect([code, JSON.parse(output)]).toEqual([0, { error: 'request_invalid' }]);
  });
});

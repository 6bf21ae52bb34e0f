/*
 * Runs PROGRAM in a child process and checks that the process ends by itself with code 0 after the
 * service has closed. It needs its own process, since the test runner's would stay alive anyway.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, it } from 'vitest';

/** Closes the service while a client is in a room. Nothing else keeps the process running. */
const PROGRAM = `
import { WebSocket } from 'ws';
import { startTestService } from './testing/client.ts';

const { service, origin, close } = await startTestService();
const token = service.media.token({ room: 'room', identity: 'anna', name: 'Anna', sources: [] });
const socket = new WebSocket(origin.replace('http', 'ws') + '/rtc?access_token=' + token);
socket.on('error', () => {});
let messages = 0;
// The first message lists the participants, the second offers a connection.
await new Promise((resolve, reject) => {
  socket.on('message', () => ++messages === 2 && resolve());
  socket.on('close', () => reject(new Error('The client was turned away')));
});
globalThis.gc();
await close();
console.log('closed');
`;

it('lets the process end once the service is closed', async () => {
  // PROGRAM calls globalThis.gc, which exists only with --expose-gc. Its top-level await needs the
  // module input type.
  const args = ['--expose-gc', '--import', 'tsx', '--input-type=module', '--eval', PROGRAM];
  const child = spawn(process.execPath, args, {
    cwd: `${import.meta.dirname}/..`,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  // 'close' comes after the output has been read to its end, which 'exit' doesn't guarantee. A
  // child that hangs makes the test time out here.
  const [code] = await once(child, 'close');
  expect({ code, output }).toEqual({ code: 0, output: 'closed\n' });
});

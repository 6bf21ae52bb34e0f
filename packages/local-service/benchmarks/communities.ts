// Measures a community of thousands:  npx tsx packages/local-service/benchmarks/communities.ts
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { addCrowd, giveRole, joinAll } from '../src/demonstration/crowd';
import { startLocalService } from '../src/index';

const MEMBERS = 5000;
const CHANNELS = 200;
const REPEATS = 20;

async function measure(): Promise<void> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-benchmark-'));
  const { service, origin, close } = await startLocalService({ dataFolder, port: 0 });
  try {
    // One user owns the community, one stays outside for the joining test, and the other 4999
    // join: with the owner that makes MEMBERS.
    const [owner = '', newcomer = '', ...crowd] = addCrowd(service, MEMBERS + 1, Date.now());
    // Opens one session for each user and reuses its token, so signing in is not part of the
    // measured times.
    const askAs = (userId: string) => {
      const { accessToken } = service.sessions.open(userId);
      return async (method: string, path: string, body?: object) => {
        const response = await fetch(origin + path, {
          method,
          headers: { Authorization: `Bearer ${accessToken}`, 'Content-Type': 'application/json' },
          body: body ? JSON.stringify(body) : null,
        });
        const text = await response.text();
        // A refused request ends the run; otherwise a quick error would pass for a fast answer.
        // The body is read first so that it can be shown.
        if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text}`);
        return JSON.parse(text);
      };
    };
    const ask = askAs(owner);
    const fields = { name: 'Большое', description: null, cryptoMode: 'legacy_plain' };
    const { community } = await ask('POST', '/communities', fields);
    const path = `/communities/${community.id}`;
    // Starts at the number of channels the new community already has, so that the total comes to
    // CHANNELS.
    for (let number = community.channels.length; number < CHANNELS; number++) {
      await ask('POST', `${path}/channels`, { name: `канал-${number}`, type: 'text', categoryId: null });
    }
    joinAll(service, community.id, crowd);
    const { role } = await ask('POST', `${path}/roles`, { name: 'Роль', color: '#336699', permissions: [] });
    giveRole(service, community.id, role.id, crowd.slice(0, MEMBERS / 2));
    const [text] = community.channels;
    const { invite } = await ask('POST', `${path}/invites`, {});
    const join = askAs(newcomer);

    // The repeats run one after another, so each time is that of a request without others beside
    // it.
    const report = async (name: string, work: () => Promise<unknown>) => {
      const times: number[] = [];
      for (let repeat = 0; repeat < REPEATS; repeat++) {
        const start = performance.now();
        await work();
        times.push(performance.now() - start);
      }
      times.sort((first, second) => first - second);
      // With 20 sorted times this is index 10, the upper of the two middle ones. REPEATS has to be
      // even: an odd number gives a fractional index and the median would print as 0.
      const median = times[REPEATS / 2] ?? 0;
      console.log(`${name}: median ${median.toFixed(0)} ms, slowest ${(times.at(-1) ?? 0).toFixed(0)} ms`);
    };
    console.log(`${MEMBERS} members, ${CHANNELS} channels`);
    await report('list of communities', () => ask('GET', '/communities'));
    await report('community', () => ask('GET', path));
    await report('members of a channel', () => ask('GET', `${path}/channels/${text.id}/members`));
    await report('message', () => ask('POST', `/chats/${text.chatId}/messages`, { text: 'Привет' }));
    await report('changed role', () => ask('PATCH', `${path}/roles/${role.id}`, { name: 'Другая' }));
    // Both requests count as one repeat. Leaving puts the newcomer outside again, so the next
    // repeat can accept the same invite.
    await report('joining and leaving', async () => {
      await join('POST', `/invites/${invite.token}/accept`);
      await join('POST', `${path}/leave`);
    });
  } finally {
    await close();
    rmSync(dataFolder, { recursive: true, force: true });
  }
}

void measure();

// Prints how long a page waits for the host. Run it with `npx tsx packages/desktop-platform/benchmarks/bridge.ts`.
import { inPage, OPEN_BRIDGE, startPlatform } from '../test/start';

/**
 * Each call is source text, pasted into the timing loop that runs in the page, where
 * `twoMegabytes` is defined. The limit is only printed beside the results; exceeding it doesn't
 * stop the run.
 */
const MEASUREMENTS: [name: string, limitMs: number, rounds: number, call: string][] = [
  ['call', 1, 500, `await api.invoke('size', 'text')`],
  ['synchronous call', 5, 200, `api.sendSync('size', 'text')`],
  ['2 MB of bytes', 50, 30, `await api.invoke('size', twoMegabytes)`],
];

const platform = await startPlatform();
/**
 * Answers with just a length, so a large argument is carried one way and not back.
 */
const sizeOf = (_sender: unknown, value: unknown) => (value as string | Uint8Array).length;
platform.messages.handle('size', sizeOf);
platform.messages.onSync('size', sizeOf);
const window = platform.windows.create({
  width: 900,
  height: 600,
  backgroundColor: '#17163f',
  show: true,
  titleBar: 'none',
  bridgeScript: OPEN_BRIDGE,
});
await window.loadPage('index.html');

for (const [name, limit, rounds, call] of MEASUREMENTS) {
  const times = await inPage<number[]>(
    window,
    `(async () => {
      const twoMegabytes = new Uint8Array(2 * 1024 * 1024);
      const times = [];
      for (let round = 0; round < ${rounds}; round++) {
        const begin = performance.now();
        ${call};
        times.push(performance.now() - begin);
      }
      return times.sort((one, other) => one - other);
    })()`,
  );
  // Relies on the ascending order from the page: of 30 rounds, 0.95 picks index 28. A share of 1
  // would point past the end.
  const at = (share: number) => times[Math.floor(times.length * share)]!;
  console.log(
    `${name.padEnd(18)} median ${at(0.5).toFixed(2)} ms, p95 ${at(0.95).toFixed(2)} ms (wanted: ${limit} ms)`,
  );
}
await platform.stop();
process.exit();

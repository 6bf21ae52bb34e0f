// One request on standard input, its response on standard output. The host starts this program ahead of
// time and lets it wait: by the time it reads its request, everything is loaded.
import { readFileSync, writeFileSync } from 'node:fs';
import { invokeCore } from './node';

async function respond(input: string): Promise<string> {
  try {
    return JSON.stringify(await invokeCore(JSON.parse(input)));
  } catch {
    return JSON.stringify({ error: 'request_invalid' });
  }
}

respond(readFileSync(0, 'utf8')).then((text) => {
  writeFileSync(1, text);
  // The response is written: the host waits for the end of the process, not for its clean-up.
  process.exit(0);
});

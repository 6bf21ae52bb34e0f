import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/**
 * Keeps each worker to a processor of its own, which ends tests a quarter sooner where everything happens in the
 * worker. Page engines need several: with few they crash now and then at their start.
 */

/** The processors that this process may use, for example of "0-3,6". */
function findProcessors(): number[] {
  const status = readFileSync('/proc/self/status', 'utf8');
  const [, ranges = ''] = /^Cpus_allowed_list:\s*(.+)$/m.exec(status) ?? [];
  return ranges.split(',').flatMap((range) => {
    const [first = 0, last = first] = range.split('-').map(Number);
    return Array.from({ length: last - first + 1 }, (_, index) => first + index);
  });
}

const processors = findProcessors();
// A worker runs several files, and has only its own from the first one on.
if (processors.length > 1) {
  const own = processors[(Number(process.env['VITEST_POOL_ID']) - 1) % processors.length];
  execFileSync('taskset', ['-apc', String(own), String(process.pid)]);
}

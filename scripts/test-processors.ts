import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/**
 * Keeps a worker to some processors of its own, together with all that it starts: page engines that move about among
 * all of them have a third more work.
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

const count = Number(process.env['NADRI_TEST_PROCESSORS']);
const processors = findProcessors();
// A process runs several files, and has its own from the first one on.
if (count < processors.length) {
  const first = (Number(process.env['VITEST_POOL_ID']) - 1) * count;
  const own = Array.from({ length: count }, (_, index) => processors[(first + index) % processors.length]);
  execFileSync('taskset', ['-apc', own.join(), String(process.pid)]);
}

// A page engine adds these to its environment while other threads of it read there. With few processors it crashes
// over that now and then, unless they are there already.
process.env['FC_FONTATIONS'] ??= '1';
process.env['VK_ICD_FILENAMES'] ??= 'none';

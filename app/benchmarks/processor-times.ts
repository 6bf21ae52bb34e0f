/*
 * Reads every process's entry under /proc, keeps those whose chain of parents leads to this
 * process, and returns their ticks as seconds. The figures are totals since each process began, so
 * a caller takes two readings and subtracts.
 */
import { readdirSync, readFileSync } from 'node:fs';

/** Every second of processor time has a hundred of these. */
const TICKS = 100;

/** Processor time of each process that this one has started, in seconds. */
export function processorTimes(): Map<string, number> {
  const times = new Map<number, { name: string; parent: number; ticks: number }>();
  for (const name of readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))) {
    try {
      const stat = readFileSync(`/proc/${name}/stat`, 'utf8');
      // The program's name stands in parentheses and may itself hold spaces or parentheses, so
      // splitting starts after the last one. Place 0 is then the state and place 1 the parent.
      const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
      const [parent, user, system, ...children] = [1, 11, 12, 13, 14].map((place) => Number(fields[place]));
      const ended = children.reduce((sum, ticks) => sum + ticks, 0);
      times.set(Number(name), { name: nameOf(name), parent: parent!, ticks: user! + system! + ended });
    } catch {
      // It has just ended.
    }
  }
  // Climbs from parent to parent until it meets this process; an unknown parent or process 1 ends
  // the climb.
  const isOurs = (id: number): boolean => {
    const parent = times.get(id)?.parent;
    return parent === process.pid || (parent !== undefined && parent > 1 && isOurs(parent));
  };
  const found = [...times].filter(([id]) => isOurs(id));
  return new Map(found.map(([, { name, ticks }]) => [name, ticks / TICKS]));
}

function nameOf(id: string): string {
  const words = readFileSync(`/proc/${id}/cmdline`, 'utf8').split('\0');
  const kind = words.find((word) => word.startsWith('--type='))?.slice(7);
  return `${id} ${kind ?? words.slice(0, 3).join(' ').slice(0, 60)}`;
}

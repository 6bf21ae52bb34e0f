import type { Device } from './device';

const ID = /[0-9a-f]{8}-[0-9a-f-]{27,}/g;

/**
 * Does the work although the application is killed once right after each kind of step that fits, so that each answer
 * gets lost; returns the result and where it died.
 */
export async function surviveDeaths<T>(
  device: Device,
  steps: RegExp,
  work: () => Promise<T>,
): Promise<{ result: T; deaths: string[] }> {
  const deaths: string[] = [];
  for (;;) {
    device.watch = (name) => {
      const step = name.replace(ID, ':id');
      if (!steps.test(step) || deaths.includes(step)) return 'go on';
      deaths.push(step);
      return 'die after';
    };
    const outcome = await Promise.race([work().then((result) => ({ result })), device.death]);
    if (outcome) {
      await device.calm();
      return { ...outcome, deaths };
    }
    await device.restart();
  }
}

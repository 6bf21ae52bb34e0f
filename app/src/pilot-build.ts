import { join } from 'node:path';
import { isPlainRecord } from '@nadri/shared/values';
import { readJsonFile } from './json-file';

export const PILOT_APPLICATION_NAME = 'Nadri RNNoise Pilot';

/** An installed build says in its package description that it is the pilot; a development run in its environment. */
export function detectRnnoisePilotBuild(
  isPackaged: boolean,
  environment: Record<string, string | undefined>,
  applicationFolder: string,
): boolean {
  if (!isPackaged) return environment['NADRI_RNNOISE_PILOT'] === '1';
  const description = readJsonFile(join(applicationFolder, 'package.json'));
  return isPlainRecord(description) && description['nadriRnnoisePilot'] === true;
}

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineOptions } from '../platform';
import type { DevTools } from './devtools';

/**
 * Hands over what pages download. The engine could ask where to save it, but some of its dialogs replace an existing
 * file without a question.
 */
export async function handOverDownloads(
  devTools: DevTools,
  folder: string,
  save: EngineOptions['saveDownload'],
): Promise<void> {
  // The last run may have ended in the middle of one. The engine makes the folder when it needs it.
  rmSync(folder, { recursive: true, force: true });
  const running = new Map<string, (isWhole: boolean) => void>();

  devTools.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state !== 'inProgress') running.get(guid)?.(state === 'completed');
  });
  devTools.on('Browser.downloadWillBegin', async ({ guid, suggestedFilename }) => {
    const path = join(folder, guid);
    const file = new Promise<string>((resolve, reject) => {
      running.set(guid, (isWhole) =>
        isWhole ? resolve(path) : reject(new Error('The download has failed')),
      );
    });
    // Nobody waits for it while the user is being asked.
    file.catch(() => {});
    await save({ name: suggestedFilename, file }).catch((error) =>
      console.error('A download could not be saved:', error instanceof Error ? error.message : error),
    );
    running.delete(guid);
    await devTools.send('Browser.cancelDownload', { guid }).catch(() => {});
    rmSync(path, { force: true });
  });
  await devTools.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  });
}

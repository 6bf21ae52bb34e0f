/** The application's shell and pages in an installation of the test's own. */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { createDesktopPlatform } from '@nadri/desktop-platform';
import { startApplication } from '../application';
import { readJsonFile } from '../json-file';
import { createTestServices } from '../testing/test-services';
import { InstalledVersions } from './installed-versions';
import { UpdateClient } from './update-client';
import type { UpdateFeedSettings } from './update-feed';
import { Updates } from './update-service';

/**
 * Two levels lead from the version's folder to the root: with this module in
 * /t/versions/1.0.0/host, the folder is /t/versions/1.0.0 and the root /t.
 */
const applicationFolder = join(import.meta.dirname, '..');
const root = join(applicationFolder, '../..');
/**
 * Read from the version's own folder, so the same code reports a different version in each.
 */
const { version } = readJsonFile(join(applicationFolder, 'package.json')) as { version: string };

const platform = createDesktopPlatform({
  appName: 'Nadri test',
  userDataPath: join(root, 'data'),
  resourcesPath: applicationFolder,
  isPackaged: true,
  headless: true,
  remoteDebuggingPort: 0,
});
const { services } = createTestServices({ image: null, stream: null });

await startApplication({
  platform,
  environment: {},
  hostFolder: import.meta.dirname,
  resourcesFolder: applicationFolder,
  apiOrigin: 'http://127.0.0.1:1',
  // Only the updates are real; the other services just note their calls.
  createServices: (context) => {
    const installation = InstalledVersions.find(applicationFolder);
    // Lies in the root, outside the versions, so the application finds the same feed after an
    // update.
    const feed = readJsonFile(join(root, 'feed.json')) as UpdateFeedSettings;
    const client = installation && new UpdateClient({ feed, runningVersion: version, installation });
    services.updates = new Updates(context, { client, currentVersion: version });
    return services;
  },
});
// Reached only when the start has succeeded. Each start adds a line, which shows the version and
// process that came up.
appendFileSync(join(root, 'log'), `${version} ${process.pid}\n`);

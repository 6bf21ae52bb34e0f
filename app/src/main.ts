import './development-origin';

import { type CreatedPlatform, createDesktopPlatform } from '@nadri/desktop-platform';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { startApplication } from './application';
import { createHostServices } from './create-host-services';
import { obeyDeveloper } from './developer-commands';
import { defaultUserDataFolder, hostFolder, isPackaged, launcher, resourcesFolder } from './installation';

const { env } = process;

const platform: CreatedPlatform = createDesktopPlatform({
  appName: 'Nadri',
  userDataPath: defaultUserDataFolder(env),
  resourcesPath: resourcesFolder,
  isPackaged,
  browserPath: env['NADRI_BROWSER'],
  ...(isPackaged ? { executablePath: launcher } : developmentSetup()),
});
if (!isPackaged) obeyDeveloper(platform);

try {
  const application = await startApplication({
    platform,
    environment: env,
    hostFolder,
    resourcesFolder,
    apiOrigin: API_ORIGIN,
    developerTools: !isPackaged && env['NADRI_DEVELOPER_TOOLS'] === '1',
    createServices: createHostServices,
  });
  process.prependListener('SIGTERM', () => application?.obeyTermination());
} catch (error) {
  console.error('[Desktop] Failed to start:', error instanceof Error ? error.message : error);
  process.exit(1);
}

function developmentSetup() {
  const port = env['NADRI_TEST_DEBUGGING_PORT'];
  return {
    headless: env['NADRI_HEADLESS'] === '1',
    devSecretKeyFile: env['NADRI_DEV_SECRET_KEY_FILE'],
    remoteDebuggingPort: port ? Number(port) : undefined,
    fakeMedia: env['NADRI_TEST_FAKE_MEDIA'] === '1',
  };
}

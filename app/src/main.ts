/*
 * Starts the desktop application: creates the platform, applies the development settings, then
 * hands both to `startApplication`. The first import runs before the others are evaluated, so its
 * place matters. Test and developer variables that are read here count only when the application
 * is not packaged.
 */
import './development-origin';

import { createRequire } from 'node:module';
import { type CreatedPlatform, createDesktopPlatform } from '@nadri/desktop-platform';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { startApplication } from './application';
import { createHostServices } from './create-host-services';
import { obeyDeveloper } from './developer-commands';
import { coreHere } from './e2ee/core-here';
import { defaultUserDataFolder, hostFolder, isPackaged, launcher, resourcesFolder } from './installation';

/**
 * Has to stand above the platform's creation, because `developmentSetup` reads it while that call
 * is being prepared.
 */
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
const coreModule = isPackaged ? undefined : env['NADRI_TEST_CORE_MODULE'];
/**
 * The module named by the variable is loaded at once and must export `invokeCore`; without one,
 * the services get undefined.
 */
const coreForTests = coreModule ? coreHere(createRequire(import.meta.url)(coreModule).invokeCore) : undefined;

try {
  const application = await startApplication({
    platform,
    environment: env,
    hostFolder,
    resourcesFolder,
    apiOrigin: API_ORIGIN,
    developerTools: !isPackaged && env['NADRI_DEVELOPER_TOOLS'] === '1',
    pageScript: isPackaged ? undefined : env['NADRI_TEST_PAGE_SCRIPT'],
    createServices: (context) => createHostServices(context, coreForTests),
  });
  // Put before the SIGTERM listeners already registered, so it runs ahead of them. There may be no
  // application after the start, hence the `?.`.
  process.prependListener('SIGTERM', () => application?.handleTermination());
} catch (error) {
  console.error('[Desktop] Failed to start:', error instanceof Error ? error.message : error);
  process.exit(1);
}

function developmentSetup() {
  // Unset or empty means no debugging port; `9000` becomes the number 9000.
  const port = env['NADRI_TEST_DEBUGGING_PORT'];
  return {
    headless: env['NADRI_HEADLESS'] === '1',
    devSecretKeyFile: env['NADRI_DEV_SECRET_KEY_FILE'],
    remoteDebuggingPort: port ? Number(port) : undefined,
    fakeMedia: env['NADRI_TEST_FAKE_MEDIA'] === '1',
  };
}

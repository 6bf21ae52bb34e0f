import { join } from 'node:path';
import { DesktopCryptoStore } from './e2ee/desktop-crypto-store';
import type { HostContext, HostServices } from './host-services';
import { applicationFolder, coreProgram } from './installation';
import { createTestServices } from './testing/test-services';
import { createUpdates } from './updates/create-updates';

/** Stand-ins, so that the shell runs while the services are being written. */
export function createHostServices(context: HostContext): HostServices {
  const missing = () => Promise.reject(new Error('This service does not exist yet'));
  const { app, secretStore } = context.platform;
  const crypto = new DesktopCryptoStore(join(app.userDataPath, 'e2ee'), coreProgram, secretStore);
  app.onWillQuit(() => crypto.close());
  return {
    ...createTestServices({ image: null, stream: null }).services,
    updates: createUpdates(context, applicationFolder),
    crypto,
    attachments: { save: missing, saveDecrypted: missing, uploadPart: missing, cancelPart: () => {} },
    utilities: { saveRecoveryFile: missing, previewResource: missing, openExternal: missing },
  };
}

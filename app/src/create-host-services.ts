import type { HostContext, HostServices } from './host-services';
import { applicationFolder } from './installation';
import { createTestServices } from './testing/test-services';
import { createUpdates } from './updates/create-updates';

/** Stand-ins, so that the shell runs while the services are being written. */
export function createHostServices(context: HostContext): HostServices {
  const missing = () => Promise.reject(new Error('This service does not exist yet'));
  return {
    ...createTestServices({ image: null, stream: null }).services,
    updates: createUpdates(context, applicationFolder),
    crypto: { invoke: missing },
    attachments: { save: missing, saveDecrypted: missing, uploadPart: missing, cancelPart: () => {} },
    utilities: { saveRecoveryFile: missing, previewResource: missing, openExternal: missing },
  };
}

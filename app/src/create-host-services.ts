import type { HostContext, HostServices } from './host-services';
import { createTestServices } from './testing/test-services';

/** Stand-ins, so that the shell runs while the services are being written. */
export function createHostServices(_context: HostContext): HostServices {
  const missing = () => Promise.reject(new Error('This service does not exist yet'));
  return {
    ...createTestServices({ image: null, stream: null }).services,
    crypto: { invoke: missing },
    attachments: { save: missing, saveDecrypted: missing, uploadPart: missing, cancelPart: () => {} },
    utilities: { saveRecoveryFile: missing, previewResource: missing, openExternal: missing },
  };
}

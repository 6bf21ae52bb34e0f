import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { CRYPTO_NETWORK_ERROR } from '../../renderer/e2ee/transport-errors';
import type { Device } from './device';

/** Each try costs requests and work of the core. */
const PAUSE_MS = 1000;

/** Tries again what waits for keys or for the network, as the outbox and the work in the background do. */
export async function retryUntilReady<T>(work: () => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await work();
    } catch (error) {
      if ((error as Error).name !== CRYPTO_NETWORK_ERROR && !isGroupMaterialPending(error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
  }
}

/** Writes a message down; each call of the answer goes on sending it, also after a restart. */
export function compose(device: Device, chatId: string, text: string): () => Promise<string> {
  const [messageId, clientEventId] = [crypto.randomUUID(), crypto.randomUUID()];
  return () => retryUntilReady(() => device.transport.send(chatId, text, { messageId, clientEventId }));
}

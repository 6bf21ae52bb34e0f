import { type OutboxState, outboxCodec } from '@nadri/shared/chat/outbox-state';
import { DesktopEncryptedJsonStore, type SecretCipher } from './desktop-encrypted-json-store';

/** The durable queue of messages that the service hasn't confirmed yet. */
export class DesktopOutboxStore extends DesktopEncryptedJsonStore<OutboxState> {
  constructor(root: string, cipher: SecretCipher) {
    super(root, cipher, outboxCodec);
  }
}

import { TransportRequests } from './transport-requests';

/** The client of the protected-chat protocol. */
export class CryptoTransport extends TransportRequests {
  protected async verifyGroupPolicy(_chatId: string, _state: unknown): Promise<void> {}
}

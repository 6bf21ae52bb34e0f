import type { CryptoRuntime, TransportServices } from './transport-services';

interface AccountConnection {
  /** Asking the host for it would stop the page for each request. */
  readonly accessToken: string | null;
  readonly closed: AbortSignal;
  fetch(url: string, init?: RequestInit): Promise<Response>;
  isOnline(): boolean;
  refresh?(): Promise<boolean>;
}

/**
 * Ties what the transports use to one account: once that is closed, a step under way can neither touch the protected
 * store any more nor use the token of the next user. What it left half done continues at the account's next sign-in.
 */
export function accountRuntime(
  runtime: CryptoRuntime,
  account: Pick<AccountConnection, 'accessToken' | 'closed'>,
): CryptoRuntime {
  const { closed } = account;
  return {
    capabilities: runtime.capabilities,
    invokeCrypto: async (userId, operation, input) => {
      // The last words typed may come so late.
      if (operation !== 'set_draft_journal') closed.throwIfAborted();
      const answer = await runtime.invokeCrypto(userId, operation, input);
      closed.throwIfAborted();
      return answer;
    },
    getToken: () => account.accessToken,
    fetchPreviewResource: runtime.fetchPreviewResource?.bind(runtime),
  };
}

export function accountTransportServices(
  services: TransportServices,
  { fetch, isOnline, refresh }: Pick<AccountConnection, 'fetch' | 'isOnline' | 'refresh'>,
  {
    endOfflineSession,
    partnerOf,
    chatsToSetUp,
    prepareAttachment = services.prepareAttachment,
  }: Partial<
    Pick<TransportServices, 'endOfflineSession' | 'partnerOf' | 'chatsToSetUp' | 'prepareAttachment'>
  > = {},
): TransportServices {
  // A prototype, not a copy: "locks" is read when it is needed.
  return Object.create(services, {
    fetch: { value: fetch },
    isOnline: { value: isOnline },
    refreshToken: { value: refresh },
    endOfflineSession: { value: endOfflineSession },
    partnerOf: { value: partnerOf },
    chatsToSetUp: { value: chatsToSetUp },
    prepareAttachment: { value: prepareAttachment },
  });
}

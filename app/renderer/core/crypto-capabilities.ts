/** What this client can do in protected chats; announced with every request that may depend on it. */
export const clientCryptoCapabilities = [
  'deferred-history-v1',
  'ready-devices-v1',
  'account-reset-v1',
  'account-reset-v2',
  'protected-chat-creation-v1',
] as const;

export const cryptoCapabilityHeaders = {
  'X-Nadri-Crypto-Capabilities': clientCryptoCapabilities.join(','),
};

import { BrowserCryptoStore } from './browser-crypto-store';
import type { StoreReply, StoreRequest } from './crypto-store-client';

/** The protected store, away from the page's thread: neither the MLS core nor a long history holds up the screen. */
const store = new BrowserCryptoStore();

addEventListener('message', async ({ data }: MessageEvent<StoreRequest>) => {
  const { id, userId, op, input } = data;
  let reply: StoreReply;
  try {
    reply = { id, result: await store.invoke(userId, op, JSON.parse(input)) };
  } catch (error) {
    reply = { id, error: error instanceof Error ? error.message || error.name : String(error) };
  }
  postMessage(reply);
});

// The page waits for a first word.
postMessage({ id: 0, result: {} } satisfies StoreReply);

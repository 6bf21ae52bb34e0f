/** Loads the library when it is first needed: it is larger than the rest of the page's cryptography. */
export async function loadSodium() {
  const { default: sodium } = await import('libsodium-wrappers-sumo');
  await sodium.ready;
  return sodium;
}

export type Sodium = Awaited<ReturnType<typeof loadSodium>>;

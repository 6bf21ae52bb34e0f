const listeners = new Set<() => void>();

/** A call or voice channel begins to use the microphone. */
export function claimMicrophone(): void {
  for (const listener of [...listeners]) listener();
}

/** For recordings, which must stop then. Returns a function that unsubscribes. */
export function onMicrophoneClaimed(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

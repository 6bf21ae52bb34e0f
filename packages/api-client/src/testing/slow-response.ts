/** Its pieces come with pauses, by the test's own clock. When one is undefined, nothing comes any more. */
export function slowResponse(
  pieces: readonly (string | undefined)[],
  pauseMs: number,
  signal: AbortSignal | null | undefined,
): Response {
  const aborted = new Promise<never>((_, fail) => {
    signal?.addEventListener('abort', () => fail(signal.reason));
  });
  aborted.catch(() => {});
  const coming = pieces.values();
  const body = new ReadableStream({
    async pull(controller) {
      const { value, done } = coming.next();
      if (done) return controller.close();
      const arrived = new Promise((resolve) => {
        if (value !== undefined) setTimeout(resolve, pauseMs);
      });
      await Promise.race([arrived, aborted]);
      controller.enqueue(new TextEncoder().encode(value));
    },
  });
  return new Response(body);
}

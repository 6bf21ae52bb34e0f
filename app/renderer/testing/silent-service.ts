/** A service that never answers the first request of a kind. Its clients give up by the test's own clock. */
export function silentFor(unanswered: RegExp, answer: object = {}) {
  const answered: string[] = [];
  let isSilent = false;
  const fetch = async (url: string, { method, signal, body }: RequestInit) => {
    const request = [method, url, body].filter(Boolean).join(' ');
    if (!isSilent && unanswered.test(request)) {
      isSilent = true;
      await new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
    }
    answered.push(request);
    return Response.json(answer);
  };
  return { answered, connection: { fetch } };
}

/** The core's response to a request that it refuses. The code is all that leaves the core. */
export class Refusal extends Error {
  constructor(readonly code: string) {
    super(code);
  }
}

export function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Refusal(code);
}

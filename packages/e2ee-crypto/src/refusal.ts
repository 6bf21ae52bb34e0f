/** The core's answer to a request that it will not carry out. The code is all that leaves the core. */
export class Refusal extends Error {
  constructor(readonly code: string) {
    super(code);
  }
}

export function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Refusal(code);
}

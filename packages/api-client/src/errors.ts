/** A response of the service outside 200 to 299, or a request refused in its place. */
export class ApiError extends Error {
  override readonly name = 'ApiError';

  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/** A request that its own time limit ended; a cancellation by the caller is not one. */
export class RequestTimeoutError extends Error {
  override readonly name = 'RequestTimeoutError';

  constructor(message = 'Request timed out') {
    super(message);
  }
}

/** A refusal that is sent to the client. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    /** When absent, the client shows its own text for the status. */
    readonly text?: string,
    /** Further members of the response body, such as `code`. */
    readonly details: Record<string, unknown> = {},
  ) {
    super(text ?? `HTTP ${status}`);
  }
}

export const badRequest = (text: string) => new HttpError(400, text);
export const forbidden = (text: string) => new HttpError(403, text);
export const notFound = (text: string) => new HttpError(404, text);
export const conflict = (text: string) => new HttpError(409, text);
/**
 * Makes the client drop its access token. It has no text, because sign-out checks for the text that the client creates
 * itself.
 */
export const unauthorized = () => new HttpError(401);

/** A refusal that the client is told about. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    /** Without one the client shows its own text for the status. */
    readonly text?: string,
    /** Further members of the body, such as `code`. */
    readonly details: Record<string, unknown> = {},
  ) {
    super(text ?? `HTTP ${status}`);
  }
}

export const badRequest = (text: string) => new HttpError(400, text);
export const forbidden = (text: string) => new HttpError(403, text);
export const notFound = (text: string) => new HttpError(404, text);
export const conflict = (text: string) => new HttpError(409, text);
/** Ends the client's access token. It carries no text: sign-out recognises it by the text the client makes itself. */
export const unauthorized = () => new HttpError(401);

/** A failure whose message is written for the user: `userErrorMessage` shows it as it stands. */
export class UserError extends Error {
  override readonly name: string = 'UserError';
}

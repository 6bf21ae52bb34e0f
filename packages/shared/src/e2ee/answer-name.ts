/**
 * The text whose SHA-256 names an answer of the service. Whoever has the answer checks the name: a service that has lied once
 * can't have the lie taken for the truth later on. The sequence in a group's state changes with each message, so the name
 * leaves it out and a header tells it.
 */
export const namedText = (answer: object): string =>
  JSON.stringify('sequence' in answer ? { ...answer, sequence: undefined } : answer);

export const nameTag = (digest: string): string => `W/"${digest}"`;

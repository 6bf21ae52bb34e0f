/**
 * The text whose SHA-256 names an answer of the service. Whoever has the answer checks the name: a service that has lied once
 * can't have the lie taken for the truth later on. Each message changes the sequence of a group's state, which comes apart.
 */
export const namedText = (answer: object): string =>
  JSON.stringify('sequence' in answer ? { ...answer, sequence: undefined } : answer);

export const nameTag = (digest: string): string => `W/"${digest}"`;

/** Something that lives as long as one account is signed in. */
export interface AccountPart {
  /** Starts subscriptions and timers; returns a function that stops them. State is kept. */
  start(): () => void;
  /** Deletes plain leftovers such as drafts after a sign-out; the protected store stays. */
  forget?(): Promise<void>;
}

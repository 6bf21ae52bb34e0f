type Answers = Map<string, Promise<unknown>>;

/** A step may wait for its user, who changes things meanwhile. */
const LONGEST_SNAPSHOT_MS = 10_000;
const CHAT_PATH = /^\/crypto\/chats\/[^/?]+\/(?:rosters|state|reset-admissions)$/;
/** Of the account itself. */
const ACCOUNT_PATH =
  /^\/crypto\/(?:devices|transfers|welcomes|key-packages\/available|recovery(?:\/chats|\/device-keys)?|self\/(?:state|drafts|welcomes))$/;

/** What the service has said during a step, which then asks for it only once. */
export abstract class AnswerMemory {
  /** Of chats. */
  operationMetadata: Answers | undefined;
  private metadataOperations = 0;
  private metadataTakenAt = 0;
  private accountSnapshot: { answers: Answers; takenAt: number } | undefined;

  /** Within the step, the service is asked once for the rosters, the state and the reset admissions of a chat. */
  async withMetadataSnapshot<T>(step: () => Promise<T>): Promise<T> {
    this.metadataOperations++;
    const created = this.metadataOperations === 1 ? new Map<string, Promise<unknown>>() : undefined;
    // Two operations at a time could give each other old responses: both continue without.
    this.operationMetadata = created;
    this.metadataTakenAt = performance.now();
    try {
      return await step();
    } finally {
      this.metadataOperations--;
      if (this.operationMetadata === created) this.operationMetadata = undefined;
      created?.clear();
    }
  }

  /** The same for a step that may be a part of another one, whose answers it then shares. It takes them from no other. */
  async withinSnapshot<T>(step: () => Promise<T>): Promise<T> {
    if (this.metadataOperations || this.operationMetadata) return step();
    const created: Answers = new Map();
    this.operationMetadata = created;
    this.metadataTakenAt = performance.now();
    try {
      return await step();
    } finally {
      if (this.operationMetadata === created) this.operationMetadata = undefined;
    }
  }

  /** Within the step, what the service knows of the account is asked for once, until this object changes something. */
  async withAccountSnapshot<T>(step: () => Promise<T>): Promise<T> {
    this.accountSnapshot = { answers: new Map(), takenAt: performance.now() };
    try {
      return await step();
    } finally {
      this.accountSnapshot = undefined;
    }
  }

  /** What was read may be out of date: it is asked for again. */
  forgetAnswers(): void {
    this.operationMetadata?.clear();
    this.accountSnapshot?.answers.clear();
  }

  /** What the step has read of chats, for `recallAnswers` if the request that comes next changes nothing. */
  get chatAnswers(): ReadonlyMap<string, Promise<unknown>> {
    return new Map(this.operationMetadata);
  }

  recallAnswers(answers: ReadonlyMap<string, Promise<unknown>>): void {
    const now = performance.now();
    if (now - this.metadataTakenAt > LONGEST_SNAPSHOT_MS) this.metadataTakenAt = now;
    else for (const [path, answer] of answers) this.operationMetadata?.set(path, answer);
  }

  /** Where the response to a request for this path is kept, if it is. */
  protected answersFor(path: string): Answers | undefined {
    if (CHAT_PATH.test(path)) return this.operationMetadata;
    return ACCOUNT_PATH.test(path) ? this.accountAnswers : undefined;
  }

  private get accountAnswers(): Answers | undefined {
    const snapshot = this.accountSnapshot;
    if (snapshot && performance.now() - snapshot.takenAt > LONGEST_SNAPSHOT_MS) {
      snapshot.answers.clear();
      snapshot.takenAt = performance.now();
    }
    return snapshot?.answers;
  }
}

import { errorText } from './transport-errors';

interface Answer {
  readonly response: Promise<unknown>;
  /** On the monotonic clock. */
  readonly askedAt: number;
}

/** By path. */
export type Answers = ReadonlyMap<string, Answer>;

/** A step may wait for its user, or for its turn, and things change meanwhile. */
const LONGEST_MEMORY_MS = 10_000;
const CHAT_PATH = /^\/(?:chats\/[^/?]+|crypto\/chats\/[^/?]+\/(?:rosters|state|reset-admissions))$/;
/** Of the account itself. */
const ACCOUNT_PATH =
  /^\/crypto\/(?:devices|transfers|welcomes|key-packages\/available|recovery(?:\/chats\?members=none|\/device-keys)?|self\/(?:state|drafts|welcomes))$/;

const isOld = ({ askedAt }: Answer): boolean => performance.now() - askedAt > LONGEST_MEMORY_MS;

/** What the service has said during a step, which then asks for it only once. */
export abstract class AnswerMemory {
  private ofChats: Map<string, Answer> | undefined;
  private ofAccount: Map<string, Answer> | undefined;
  private steps = 0;

  /** Within the step, the service is asked once for a chat, its rosters, its state and its reset admissions. */
  async withMetadataSnapshot<T>(step: () => Promise<T>): Promise<T> {
    this.steps++;
    try {
      // Two steps at a time could give each other old responses: both continue without.
      return await this.remember(this.steps === 1 ? new Map() : undefined, step);
    } finally {
      this.steps--;
    }
  }

  /** The same for what is often a part of such a step, and then uses what that one has read. */
  withinSnapshot<T>(step: () => Promise<T>): Promise<T> {
    return this.steps || this.ofChats ? step() : this.remember(new Map(), step);
  }

  private async remember<T>(answers: Map<string, Answer> | undefined, step: () => Promise<T>): Promise<T> {
    this.ofChats = answers;
    try {
      return await step();
    } finally {
      if (this.ofChats === answers) this.ofChats = undefined;
    }
  }

  /** Within the step, what the service knows of the account is asked for once, until this object changes something. */
  async withAccountSnapshot<T>(step: () => Promise<T>): Promise<T> {
    this.ofAccount = new Map();
    try {
      return await step();
    } finally {
      this.ofAccount = undefined;
    }
  }

  /** Whether responses about chats are kept just now. */
  get remembersChats(): boolean {
    return this.ofChats !== undefined;
  }

  /** Whether the step has asked for this path lately, and nothing has changed since. */
  isAsked(path: string): boolean {
    const answer = this.answersFor(path)?.get(path);
    return !!answer && !isOld(answer);
  }

  /** What was read may be out of date: it is asked for again. */
  forgetAnswers(): void {
    this.ofChats?.clear();
    this.ofAccount?.clear();
  }

  /**
   * For a step that fails with this text if answers contradict each other. They were asked for side by side, and somebody may have
   * come in between: the step then asks itself, one after the other.
   */
  async withFittingAnswers<T>(contradiction: string, step: () => Promise<T>): Promise<T> {
    try {
      return await step();
    } catch (error) {
      if (errorText(error) !== contradiction) throw error;
      this.forgetAnswers();
      return step();
    }
  }

  /** What the step has read of chats, for `recallAnswers` if the request that comes next changes nothing. */
  get chatAnswers(): Answers {
    return new Map(this.ofChats);
  }

  recallAnswers(answers: Answers): void {
    for (const [path, answer] of answers) this.ofChats?.set(path, answer);
  }

  /** The response to a request for this path, from memory if it was asked for in this step. */
  protected async askOnce<T>(path: string, ask: () => Promise<T>): Promise<T> {
    const answers = this.answersFor(path);
    if (!answers) return ask();
    let answer = answers.get(path);
    if (!answer || isOld(answer)) {
      const asked = { response: ask(), askedAt: performance.now() };
      answers.set(path, asked);
      asked.response.catch(() => {
        if (answers.get(path) === asked) answers.delete(path);
      });
      answer = asked;
    }
    const response = (await answer.response) as T;
    return Object.isFrozen(response) ? response : structuredClone(response);
  }

  private answersFor(path: string): Map<string, Answer> | undefined {
    if (CHAT_PATH.test(path)) return this.ofChats;
    return ACCOUNT_PATH.test(path) ? this.ofAccount : undefined;
  }
}

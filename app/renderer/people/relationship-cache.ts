import type { ContactStatus, ConversationRelationship } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { userErrorMessage } from '../core/user-error-message';

export interface Relationship extends ConversationRelationship {
  /** Missing when it could not be found out. */
  readonly contactStatus?: ContactStatus | undefined;
}

export interface RelationshipCacheState {
  readonly entries: Readonly<Record<string, Relationship>>;
  /** Why nothing is known about somebody. */
  readonly errors: Readonly<Record<string, string>>;
}

/** What the service says about the user and each other person, by the other's id. */
export class RelationshipCache {
  readonly state = createStore<RelationshipCacheState>(() => ({ entries: {}, errors: {} }));
  private readonly refreshes = new Map<string, Promise<void>>();
  /** Their last refresh has failed: what is known about them may be out of date. */
  private readonly doubtful = new Set<string>();

  get(userId: string): Relationship | undefined {
    return this.state.getState().entries[userId];
  }

  isDoubtful(userId: string): boolean {
    return this.doubtful.has(userId);
  }

  /** Newer than the result of any refresh that is still running. */
  set(relationship: Relationship): void {
    const { counterpartUserId } = relationship;
    this.refreshes.delete(counterpartUserId);
    this.doubtful.delete(counterpartUserId);
    this.state.setState(({ entries, errors }) => {
      const { [counterpartUserId]: _, ...others } = errors;
      return { entries: { ...entries, [counterpartUserId]: relationship }, errors: others };
    });
  }

  /** What a refresh that is running brings is out of date: the next one asks again. */
  outdate(userId: string): void {
    this.refreshes.delete(userId);
  }

  /** Callers that ask while one runs share it. A failure shows in `errors`, and only if nothing is known. */
  refresh(userId: string, load: () => Promise<Relationship>): Promise<void> {
    const running = this.refreshes.get(userId);
    if (running) return running;
    const refresh = load().then(
      (relationship) => {
        if (this.refreshes.get(userId) === refresh) this.set(relationship);
      },
      (error) => {
        if (this.refreshes.get(userId) !== refresh) return;
        this.refreshes.delete(userId);
        this.doubtful.add(userId);
        if (this.get(userId)) return;
        const text = userErrorMessage(error);
        this.state.setState(({ errors }) => ({ errors: { ...errors, [userId]: text } }));
      },
    );
    this.refreshes.set(userId, refresh);
    return refresh;
  }
}

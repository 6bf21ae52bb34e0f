import type { ContactStatus, ConversationRelationship } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { userErrorMessage } from '../core/user-error-message';
import { latestConversationRequest } from './conversation-requests';

export interface Relationship extends ConversationRelationship {
  /** Missing when it could not be found out. */
  readonly contactStatus?: ContactStatus | undefined;
}

/** All by the other person's id. */
export interface RelationshipCacheState {
  readonly entries: Readonly<Record<string, Relationship>>;
  /** Why the last refresh has failed. */
  readonly errors: Readonly<Record<string, string>>;
  /** What is typed for requests that aren't sent yet: an outage takes their dialog away. */
  readonly reasons: Readonly<Record<string, string>>;
}

function without<Value>(all: Readonly<Record<string, Value>>, userId: string): Record<string, Value> {
  const { [userId]: _, ...others } = all;
  return others;
}

/** What the service says about the user and each other person. */
export class RelationshipCache {
  readonly state = createStore<RelationshipCacheState>(() => ({ entries: {}, errors: {}, reasons: {} }));
  private readonly refreshes = new Map<string, Promise<void>>();

  get(userId: string): Relationship | undefined {
    return this.state.getState().entries[userId];
  }

  /** Newer than the result of any refresh that is still running. */
  set(relationship: Relationship): void {
    const { counterpartUserId: userId } = relationship;
    this.refreshes.delete(userId);
    // Also when the answer to it was lost.
    const isRequested = latestConversationRequest(relationship)?.status === 'pending';
    this.state.setState(({ entries, errors, reasons }) => ({
      entries: { ...entries, [userId]: relationship },
      errors: without(errors, userId),
      reasons: isRequested ? without(reasons, userId) : reasons,
    }));
  }

  setReason(userId: string, reason: string): void {
    this.state.setState(({ reasons }) => ({ reasons: { ...reasons, [userId]: reason } }));
  }

  /** What a refresh that is running brings is out of date: the next one asks again. */
  outdate(userId: string): void {
    this.refreshes.delete(userId);
  }

  /** Callers that ask while one runs share it. A failure shows in `errors`; what was known stays. */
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
        const text = userErrorMessage(error);
        this.state.setState(({ errors }) => ({ errors: { ...errors, [userId]: text } }));
      },
    );
    this.refreshes.set(userId, refresh);
    return refresh;
  }
}

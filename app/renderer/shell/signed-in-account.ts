import type { User } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { AccountServices } from '../core/account-services';
import type { Account } from './open-account';
import type { SessionView } from './session/session-controller';

interface SessionSource {
  subscribe(listener: () => void): () => void;
  getSnapshot(): Pick<SessionView, 'authState' | 'currentUser' | 'account' | 'savedOnly'>;
}

/**
 * Opens the account's objects at its sign-in, stops them while its session has expired, and drops them at its
 * sign-out or when another account signs in. The same account signing in again finds everything as it was.
 */
export class SignedInAccount {
  readonly state = createStore<{ readonly account: Account | null }>(() => ({ account: null }));
  private stop: (() => void) | null = null;
  private startedSavedOnly = false;

  constructor(
    private readonly session: SessionSource,
    private readonly open: (user: User, services: AccountServices) => Account,
  ) {}

  follow(): () => void {
    this.update();
    const unsubscribe = this.session.subscribe(() => this.update());
    return () => {
      unsubscribe();
      this.pause();
    };
  }

  private update(): void {
    const { authState, currentUser, account: services, savedOnly } = this.session.getSnapshot();
    const { account } = this.state.getState();
    if (account && account.services !== services) this.drop(account);
    if (authState !== 'authenticated' || !currentUser || !services) {
      this.pause();
      return;
    }
    // With the service there, everything asks it for what it has not got yet.
    if (this.startedSavedOnly && !savedOnly) this.pause();
    if (this.stop) return;
    this.startedSavedOnly = savedOnly;
    const current = this.state.getState().account ?? this.open(currentUser, services);
    this.stop = current.start();
    this.state.setState({ account: current });
  }

  private pause(): void {
    this.stop?.();
    this.stop = null;
  }

  private drop(account: Account): void {
    this.pause();
    this.state.setState({ account: null });
    account.forget().catch((error) => console.warn('[App] leftovers of an account remain', error));
  }
}

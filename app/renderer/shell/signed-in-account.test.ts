/*
 * Drives a SignedInAccount through a run of session snapshots and checks which account calls each
 * one causes, and in what order. A hand-made session returns the current view and keeps the one
 * listener that follow() registers; show() swaps the view, fires that listener and returns what
 * the fake account logged. The steps build on one another, so their order matters.
 */
import type { User } from '@nadri/api-client';
import { expect, test } from 'vitest';
import type { AccountServices } from '../core/account-services';
import type { Account } from './open-account';
import type { SessionView } from './session/session-controller';
import { SignedInAccount } from './signed-in-account';

type View = Pick<SessionView, 'authState' | 'currentUser' | 'account' | 'savedOnly'>;

test('an expiry pauses the account, a sign-out or another account drops it', () => {
  let view: View = { authState: 'unauthenticated', currentUser: null, account: null, savedOnly: false };
  let announce = () => {};
  const session = {
    getSnapshot: () => view,
    subscribe(listener: () => void) {
      announce = listener;
      return () => {};
    },
  };
  const log: string[] = [];
  const signedIn = new SignedInAccount(session, (user, services) => {
    const note = (word: string) => void log.push(`${word} ${user.id}`);
    note('open');
    return {
      services,
      start: () => {
        note('start');
        return () => note('stop');
      },
      forget: async () => note('forget'),
    } as unknown as Account;
  });
  const show = (next: Omit<View, 'savedOnly'> & Partial<View>) => {
    view = { savedOnly: false, ...next };
    announce();
    // Emptying the log here means each expectation sees only the calls of its own step.
    return log.splice(0);
  };
  const of = (id: string) => ({ currentUser: { id } as User, account: { userId: id } as AccountServices });
  const anna = of('anna');
  signedIn.follow();

  expect(show({ authState: 'authenticated', ...anna })).toEqual(['open anna', 'start anna']);
  expect(show({ authState: 'authenticated', ...anna })).toEqual([]);
  expect(show({ authState: 'authenticated', ...anna, savedOnly: true })).toEqual([]);
  // The services object stays the same while the user is null, so the account is stopped but not
  // forgotten, and the next sign-in starts it without another 'open'.
  expect(show({ ...anna, authState: 'unauthenticated', currentUser: null })).toEqual(['stop anna']);
  expect(show({ authState: 'authenticated', ...anna })).toEqual(['start anna']);
  expect(show({ authState: 'authenticated', ...of('boris') })).toEqual([
    'stop anna',
    'forget anna',
    'open boris',
    'start boris',
  ]);
  expect(show({ authState: 'unauthenticated', currentUser: null, account: null })).toEqual([
    'stop boris',
    'forget boris',
  ]);
  expect(signedIn.state.getState().account).toBeNull();
});

/*
 * Checks the order in which savingRank has permission changes saved one by one. The first test
 * replays each possible change against a small model of who sees the channel and looks at the
 * state after every step. The second compares ranks directly for somebody who cuts off their own
 * access.
 */
import { expect, it } from 'vitest';
import type { Rule } from '../../ui/rule-choice';
import { MOVE_RANK, savingRank } from './saving-rank';

const RULES: readonly Rule[] = ['deny', 'inherit', 'allow'];
const PLACES = ['everyone', 'one', 'other', 'member'] as const;
type Place = (typeof PLACES)[number] | 'category';
type Rules = Record<Place, Rule>;

/** As the service decides it: a member's own rule, then their roles, everyone, and last the category. */
function sees(rules: Rules, roles: readonly ('one' | 'other')[]): boolean {
  // An allow in any role beats a deny in another; without roles the result is 'inherit' and the
  // next level decides.
  const ofRoles = roles.map((role) => rules[role]);
  const role = ofRoles.includes('allow') ? 'allow' : ofRoles.includes('deny') ? 'deny' : 'inherit';
  const decisive = [rules.member, role, rules.everyone, rules.category].find((rule) => rule !== 'inherit');
  return decisive === 'allow';
}

/**
 * The category is never 'inherit', so the model always finds a deciding rule. That makes 3 × 3 × 3
 * × 3 × 2 = 162 states.
 */
function* combinations(): Generator<Rules> {
  for (const everyone of RULES)
    for (const one of RULES)
      for (const other of RULES)
        for (const member of RULES)
          for (const category of ['deny', 'allow'] as const) yield { everyone, one, other, member, category };
}

it.each([
  { whose: 'of others', isOwn: false },
  { whose: 'of roles that the user has', isOwn: true },
])('lets nobody in or out for a moment who stays where they are, with rules $whose', ({ isOwn }) => {
  // Kept as an array because both loops walk it, and a generator can be consumed only once.
  const all = [...combinations()];
  const faults: object[] = [];
  for (const before of all) {
    for (const after of all) {
      const rankOf = (place: Place) => {
        if (place === 'category') return MOVE_RANK;
        const of = place === 'one' || place === 'other' ? 'role' : place;
        const change = {
          of,
          isOwn: isOwn && of === 'role',
          before: before[place],
          after: after[place],
        } as const;
        return savingRank(change, after.everyone);
      };
      // The sort is stable, so places of equal rank keep the order listed here.
      const steps = (['category', ...PLACES] as const)
        .filter((place) => before[place] !== after[place])
        .toSorted((one, next) => rankOf(one) - rankOf(next));
      for (const roles of [[], ['one'], ['other'], ['one', 'other']] as const) {
        const saw = sees(before, roles);
        // Somebody whose access really changes must switch at some step, so only unchanged
        // outcomes are checked.
        if (saw !== sees(after, roles)) continue;
        const now = { ...before };
        for (const place of steps) {
          now[place] = after[place];
          // Example: everyone goes from allow to deny while role 'one' goes from inherit to allow.
          // Saving everyone first would briefly shut out the holders of 'one'.
          if (sees(now, roles) !== saw) faults.push({ before, after, roles, place });
        }
      }
    }
  }
  // Shows one counterexample at most, to keep a failure readable.
  expect(faults.slice(0, 1)).toEqual([]);
});

it.each([
  { own: 'deny', what: 'denies it to a role of their own' },
  { own: 'inherit', what: 'no longer allows it to a role of their own' },
] as const)('keeps out the others first when somebody $what', ({ own }) => {
  const rank = (of: 'everyone' | 'role' | 'member', isOwn: boolean, after: Rule) =>
    savingRank({ of, isOwn, before: 'allow', after }, 'deny');
  const last = rank('role', true, own);
  expect(last).toBeGreaterThan(rank('everyone', true, 'deny'));
  expect(last).toBeGreaterThan(rank('role', false, 'inherit'));
  expect(last).toBeGreaterThan(rank('member', false, 'inherit'));
  // The user's own member rule comes even after their role.
  expect(rank('member', true, own)).toBeGreaterThan(last);
});

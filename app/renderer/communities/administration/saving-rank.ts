import type { Rule } from '../../ui/rule-choice';

/** What is changed for one role or member about one permission. */
export interface RuleChange {
  readonly of: 'everyone' | 'role' | 'member';
  /** The rule is also the user's. */
  readonly isOwn: boolean;
  readonly before: Rule;
  readonly after: Rule;
}

/** When a channel is moved to another category: between the rules that don't depend on its category and the others. */
export const MOVE_RANK = 6;

/**
 * Rules are saved one by one, and any request may be the last one that gets through. In the order of these ranks nobody
 * ever gets what they neither had nor shall have, and nobody loses for a moment what they keep: who is out of a chat for
 * a moment can't read its history any more. `forAll` is what the rule of everyone will be. A channel that leaves its category
 * may take the rules of that along, and is opened to everyone only then: among them may be some whom the category keeps out.
 */
export function savingRank(
  { of, isOwn, before, after }: RuleChange,
  forAll: Rule,
  leavesCategory = false,
): number {
  if (of === 'everyone') return after === 'inherit' || (leavesCategory && after === 'allow') ? 7 : 4;
  const isKeptOut = after === 'deny' || (after === 'inherit' && before === 'allow' && forAll === 'deny');
  if (of === 'member') {
    if (isOwn && after !== 'allow') return 11;
    if (after !== 'inherit') return 0;
    return isKeptOut ? 2 : 10;
  }
  if (after === 'allow') return 1;
  // Those who keep themselves out can save nothing more.
  if (isKeptOut && isOwn) return forAll === 'deny' ? 5 : 3;
  if (isKeptOut) return 2;
  return before === 'deny' ? 8 : 9;
}

/*
 * Handles mentions while a message is being written. The text before the caret yields a trigger,
 * its query selects the candidates, and the chosen one replaces the typed part. Mentions are kept
 * beside the text as start and length, so text and mentions must change together: rebaseMentions
 * carries them through an edit and trimTextWithMentions through trimming. The functions keep no
 * state and return new values instead of changing their arguments.
 */
import type {
  ChatParticipant,
  CommunityChannel,
  CommunityMember,
  CommunityRole,
  Mention,
} from '@nadri/api-client';
import { searchForm } from '@nadri/shared/search-form';

export interface MentionCandidate {
  type: Mention['type'];
  displayName: string;
  /**
   * Which ids are present depends on the type: userId and username for a user, roleId for a role,
   * channelId for a channel. insertMention copies them into the mention.
   */
  userId?: string;
  username?: string;
  avatarUrl?: string | null;
  roleId?: string;
  /** Of the role, or of a member's first role that has one. */
  color?: string | null;
  channelId?: string;
  channelType?: 'text' | 'voice';
}

/** The "@" or "#" that is being typed, up to the caret. */
export interface MentionTrigger {
  /**
   * Index of the sign itself; end is exclusive, so the range from start to end is what
   * insertMention replaces.
   */
  start: number;
  end: number;
  query: string;
  /** Absent for "@". */
  trigger?: '#';
}

type MemberFields = 'userId' | 'username' | 'displayName' | 'avatarUrl';

/** Who and what can be mentioned in a community's channel. */
export interface MentionContext {
  channels: readonly Pick<CommunityChannel, 'id' | 'name' | 'type'>[];
  roles: readonly Pick<CommunityRole, 'id' | 'name' | 'color' | 'isEveryone' | 'mentionable'>[];
  members: readonly (Pick<CommunityMember, MemberFields> & {
    roles: readonly Pick<CommunityRole, 'color'>[];
  })[];
  canMentionMass: boolean;
  canMentionRoles: boolean;
}

interface TextWithMentions {
  text: string;
  mentions: Mention[];
}

export function mentionCandidates(
  participants: readonly ChatParticipant[],
  query: string,
  trigger: '@' | '#' = '@',
  community?: MentionContext,
  currentUserId?: string,
): MentionCandidate[] {
  // Names go through the same conversion below, so both sides are compared in one form.
  const wanted = searchForm(query.trim());
  if (trigger === '#') {
    // Only communities have channels, so elsewhere "#" offers nothing.
    return (community?.channels ?? [])
      .filter(({ name }) => searchForm(name).includes(wanted))
      .map(({ id, name, type }) => ({
        type: 'channel',
        displayName: name,
        channelId: id,
        channelType: type,
      }));
  }
  const groups: MentionCandidate[] = [];
  if (!community) groups.push({ type: 'all', displayName: 'all' });
  if (community?.canMentionMass) {
    groups.push({ type: 'everyone', displayName: 'everyone' }, { type: 'here', displayName: 'here' });
  }
  for (const { id, name, color, isEveryone, mentionable } of community?.roles ?? []) {
    // The role of everyone is skipped because the mass mention above stands for it. Others need to
    // be mentionable themselves or the right to mention any role.
    if (!isEveryone && (mentionable || community?.canMentionRoles)) {
      groups.push({ type: 'role', displayName: name, roleId: id, color });
    }
  }
  const users = new Map<string, MentionCandidate>();
  // A community's members replace the participants; the two lists aren't merged.
  for (const person of community?.members ?? participants) {
    const { userId, username, displayName, avatarUrl } = person;
    // The inserted text is made of the username, so a person without one can't be offered. Of
    // duplicates the first is kept.
    if (!username || userId === currentUserId || users.has(userId)) continue;
    const color = 'roles' in person ? person.roles.find((role) => role.color)?.color : undefined;
    users.set(userId, { type: 'user', displayName, userId, username, avatarUrl, ...(color && { color }) });
  }
  return [...groups, ...users.values()].filter(
    ({ displayName, username }) =>
      searchForm(displayName).includes(wanted) || searchForm(username ?? '').includes(wanted),
  );
}

export function findMentionTrigger(
  text: string,
  caret: number,
  mentions: readonly Mention[] = [],
): MentionTrigger | undefined {
  const before = text.slice(0, caret);
  const start = Math.max(before.lastIndexOf('@'), before.lastIndexOf('#'));
  // The sign has to begin the text or follow a space or an opening bracket, so "a@b" opens no
  // list.
  if (start < 0 || (start > 0 && !/[\s([{]/.test(text[start - 1]!))) return undefined;
  // The caret is inside or right behind a finished mention, which must not count as being typed
  // again.
  if (mentions.some((mention) => mention.start === start && caret <= start + mention.length))
    return undefined;
  const query = before.slice(start + 1);
  // An empty query passes, so the list opens right after the sign; a space ends the typing.
  if (!/^[\p{L}\p{N}._-]*$/u.test(query)) return undefined;
  return { start, end: caret, query, ...(text[start] === '#' && { trigger: '#' }) };
}

/** Replaces the typed text by the candidate; the cursor is then after the following space. */
export function insertMention(
  text: string,
  mentions: readonly Mention[],
  { start, end }: Pick<MentionTrigger, 'start' | 'end'>,
  { type, displayName, userId, username, roleId, channelId }: MentionCandidate,
): TextWithMentions & { cursor: number } {
  const name = type === 'channel' ? `#${displayName}` : `@${type === 'user' ? username : displayName}`;
  // Counts the one space behind the name, whether it was already there or is added below.
  const cursor = start + name.length + 1;
  const rest = text.slice(end);
  const changed = `${text.slice(0, start)}${name}${rest.startsWith(' ') ? '' : ' '}${rest}`;
  const inserted: Mention = {
    type,
    ...(type === 'user' && { userId, username }),
    ...(roleId && { roleId }),
    ...(channelId && { channelId }),
    start,
    length: name.length,
  };
  // Passing the cursor marks the text behind it as unchanged, so later mentions are shifted by the
  // right amount.
  const kept = rebaseMentions(text, changed, mentions, cursor);
  return {
    text: changed,
    mentions: [...kept, inserted].sort((left, right) => left.start - right.start),
    cursor,
  };
}

function commonPrefixLength(first: string, second: string, limit: number): number {
  let length = 0;
  while (length < limit && first[length] === second[length]) length += 1;
  return length;
}

function commonSuffixLength(first: string, second: string, limit: number): number {
  let length = 0;
  while (length < limit && first[first.length - 1 - length] === second[second.length - 1 - length])
    length += 1;
  return length;
}

/** Where a word is after the text around it was formatted: the same words, with signs between them. */
function placeAfterFormatting(
  word: string,
  place: number,
  before: string,
  after: string,
): number | undefined {
  // The word must occur equally often before and after; otherwise its occurrences can't be matched
  // and the mention is given up.
  const parts = after.split(word);
  if (parts.length !== before.split(word).length) return undefined;
  const partsAhead = before.slice(0, place).split(word).length;
  return parts.slice(0, partsAhead).join(word).length;
}

/**
 * Moves mentions along with an edit and drops those that it touched. The text after the caret is unchanged,
 * which distinguishes edits with the same result.
 */
export function rebaseMentions(
  before: string,
  after: string,
  mentions: readonly Mention[],
  caret?: number,
): Mention[] {
  const shorter = Math.min(before.length, after.length);
  const behind = caret === undefined ? '' : after.slice(caret);
  const known = behind.length <= shorter && before.endsWith(behind) ? behind.length : 0;
  const prefix = commonPrefixLength(before, after, shorter - known);
  // The limit keeps prefix and suffix from overlapping where letters repeat.
  const suffix = commonSuffixLength(before, after, shorter - prefix);
  const changeEnd = before.length - suffix;
  const removed = before.slice(prefix, changeEnd);
  const inserted = after.slice(prefix, after.length - suffix);
  return mentions.flatMap((mention) => {
    const { start, length } = mention;
    const end = start + length;
    // A mention that ends exactly where the change begins is untouched, so typing right behind it
    // keeps it.
    if (end <= prefix) return [mention];
    if (start >= changeEnd) return [{ ...mention, start: start + after.length - before.length }];
    // Only part of the mention was replaced, so its text no longer holds together.
    if (start < prefix || end > changeEnd) return [];
    // The whole mention lies in the replaced range, as when formatting rewrites a selection; it
    // survives if its word is found again.
    const place = placeAfterFormatting(before.slice(start, end), start - prefix, removed, inserted);
    return place === undefined ? [] : [{ ...mention, start: prefix + place }];
  });
}

export function trimTextWithMentions(text: string, mentions: readonly Mention[]): TextWithMentions {
  const trimmed = text.trim();
  // Only spaces cut at the front shift the mentions; those cut at the end matter just for the
  // length check.
  const removed = text.length - text.trimStart().length;
  return {
    text: trimmed,
    mentions: mentions
      .map((mention) => ({ ...mention, start: mention.start - removed }))
      .filter(({ start, length }) => start >= 0 && start + length <= trimmed.length),
  };
}

/** What a key does while the list of mentions is open. */
export function mentionPopupAction(
  key: string,
  hasCandidates: boolean,
  composing: boolean,
): 'close' | 'next' | 'previous' | 'select' | undefined {
  // An input method uses Enter and the arrows itself during composition.
  if (composing) return undefined;
  if (key === 'Escape') return 'close';
  if (!hasCandidates) return undefined;
  if (key === 'ArrowDown') return 'next';
  if (key === 'ArrowUp') return 'previous';
  return key === 'Enter' || key === 'Tab' ? 'select' : undefined;
}

interface NamedUser {
  userId: string;
  displayName: string;
}

/** The current names by user id, for the mentions in messages. */
export function mentionDisplayNames(
  participants: readonly NamedUser[],
  members?: readonly NamedUser[],
  currentUser?: { id: string; displayName: string },
): Map<string, string> {
  // Given members, the participants and the current user are ignored. For a repeated id the last
  // name wins.
  const names = new Map((members ?? participants).map(({ userId, displayName }) => [userId, displayName]));
  if (!members && currentUser) names.set(currentUser.id, currentUser.displayName);
  return names;
}

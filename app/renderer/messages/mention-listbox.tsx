/*
 * Lists what can be mentioned for the text typed after `@` or `#`. The composer keeps the focus
 * and owns the query and the active index. This code works out the candidates from them, scrolls
 * the active one into view and reports a click through `onSelect`. The ids of the list and its
 * options are shared with the composer, which names the active option by them.
 */
import type { ChatParticipant, ChatRole } from '@nadri/api-client';
import { Hash, Shield, Users, Volume2 } from 'lucide-react';
import { type CSSProperties, useEffect, useMemo, useRef } from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { type MentionCandidate, type MentionContext, mentionCandidates } from '../content/mention-typing';
import { profileAvatarUrl } from '../content/profile-links';
import { UserAvatar } from '../ui/user-avatar';
import { GroupRoleBadge } from './group-role-badge';
import styles from './mention-listbox.module.css';

export const MENTION_LISTBOX_ID = 'mention-listbox';

/** The composer names the active option by this id in `aria-activedescendant`. */
export const mentionOptionId = (index: number) => `${MENTION_LISTBOX_ID}-${index}`;

interface MentionListboxProps {
  participants: readonly ChatParticipant[];
  query: string;
  activeIndex: number;
  apiBaseUrl: string;
  onSelect: (candidate: MentionCandidate) => void;
  trigger?: '@' | '#';
  community?: MentionContext;
  currentUserId?: string;
}

export function MentionListbox({
  participants,
  query,
  activeIndex,
  apiBaseUrl,
  onSelect,
  trigger = '@',
  community,
  currentUserId,
}: MentionListboxProps) {
  const list = useRef<VirtualizerHandle>(null);
  const candidates = useMemo(
    () => mentionCandidates(participants, query, trigger, community, currentUserId),
    [participants, query, trigger, community, currentUserId],
  );
  // Lets each drawn row find its user's role without a search through all participants.
  const rolesById = useMemo(
    () => new Map(participants.map(({ userId, role }) => [userId, role])),
    [participants],
  );
  // The index may lie past the end when the query has narrowed the list: 7 with three candidates
  // becomes 2. Without candidates it is -1, which the effect below skips.
  const active = Math.min(activeIndex, candidates.length - 1);
  useEffect(() => {
    if (active >= 0) list.current?.scrollToIndex(active, { align: 'nearest' });
  }, [active]);

  // This has to stay below the hooks, since React needs the same hooks in the same order on every
  // render.
  if (candidates.length === 0) return null;
  // Options far out of view are not in the document. The active one is kept mounted so that its id
  // can still be found, and `aria-posinset` and `aria-setsize` give the place and total that the
  // document can't show. Preventing the default of `mousedown` leaves the focus in the composer
  // while an option is clicked.
  return (
    <div
      id={MENTION_LISTBOX_ID}
      role="listbox"
      aria-label={trigger === '#' ? 'Каналы' : 'Упоминания'}
      className={styles.list}
    >
      <Virtualizer ref={list} data={candidates} keepMounted={[Math.max(0, active)]}>
        {(candidate, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard works from the composer, which keeps the focus
          // biome-ignore lint/a11y/useFocusableInteractive: as above
          <div
            key={candidate.userId ?? candidate.roleId ?? candidate.channelId ?? candidate.type}
            id={mentionOptionId(index)}
            role="option"
            aria-selected={index === active}
            aria-posinset={index + 1}
            aria-setsize={candidates.length}
            className={styles.option}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onSelect(candidate)}
          >
            <Candidate
              candidate={candidate}
              apiBaseUrl={apiBaseUrl}
              role={candidate.userId ? rolesById.get(candidate.userId) : undefined}
            />
          </div>
        )}
      </Virtualizer>
    </div>
  );
}

interface CandidateProps {
  candidate: MentionCandidate;
  apiBaseUrl: string;
  role: ChatRole | undefined;
}

function Candidate({ candidate, apiBaseUrl, role }: CandidateProps) {
  const { type, displayName, userId, username, avatarUrl = null, color } = candidate;
  // A user candidate without an id falls through to the icon form below.
  if (type === 'user' && userId) {
    return (
      <>
        <UserAvatar
          userId={userId}
          avatarUrl={profileAvatarUrl({ baseUrl: apiBaseUrl }, avatarUrl)}
          label={displayName}
        />
        <span className={styles.names}>
          <bdi className={styles.name}>{displayName}</bdi>
          <small>@{username}</small>
        </span>
        {role && <GroupRoleBadge role={role} />}
      </>
    );
  }
  const Icon = iconOf(candidate);
  // The colour travels as the custom property `--role`, which CSSProperties doesn't know, hence
  // the cast.
  return (
    <>
      <span className={styles.icon} style={color ? ({ '--role': color } as CSSProperties) : undefined}>
        <Icon size={16} aria-hidden="true" />
      </span>
      <span className={styles.name}>
        {type === 'channel' ? '#' : '@'}
        {displayName}
      </span>
    </>
  );
}

/**
 * A channel of any type but `voice` gets the hash sign, and whatever is neither a role nor a
 * channel gets the group icon.
 */
function iconOf({ type, channelType }: MentionCandidate) {
  if (type === 'role') return Shield;
  if (type === 'channel') return channelType === 'voice' ? Volume2 : Hash;
  return Users;
}

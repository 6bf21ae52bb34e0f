/*
 * Reads the members of the open channel into the view and keeps their online flags current. A load
 * is dropped for a closed channel, put off by one timer while the rest after a long reading lasts,
 * and otherwise run under the channel's id. Presence changes noted during a reading are laid over
 * its answer, which is shown if the channel is still open by then.
 */
import type { CommunitiesClient, CommunityMember } from '@nadri/api-client';
import { SingleRuns } from '../core/single-run';
import { userErrorMessage } from '../core/user-error-message';

const LONG_READ_MS = 300;
/** So many times as long as it took. */
const REST_AFTER_LONG_READ = 10;
/** The computer may have slept while it read. */
const MAX_REST_MS = 600_000;

type MembersByChannel = Readonly<Record<string, readonly CommunityMember[]>>;

interface MembersView {
  isOpen(communityId: string, channelId: string): boolean;
  shown(): MembersByChannel;
  show(members: MembersByChannel): void;
  setError(error: string | null): void;
}

/**
 * Who is in the open channel. There may be thousands, who are read again at each change of their community: changes in a
 * row share one reading.
 */
export class ChannelMembers {
  private readonly loads = new SingleRuns();
  private readonly nextReadAt = new Map<string, number>();
  private rest: ReturnType<typeof setTimeout> | undefined;
  /** For each reading under way, who came or went since it began: newer than its response. */
  private readonly presenceChanges = new Set<Map<string, boolean>>();

  constructor(
    private readonly api: Pick<CommunitiesClient, 'getChannelMembers'>,
    private readonly view: MembersView,
  ) {}

  /**
   * Cancels the postponed load alone: a reading under way goes on and still shows its result if
   * its channel is open.
   */
  stop(): void {
    clearTimeout(this.rest);
  }

  /** The next load begins at once. */
  endRest(): void {
    this.nextReadAt.clear();
  }

  load(communityId: string, channelId: string): void {
    if (!this.view.isOpen(communityId, channelId)) return;
    clearTimeout(this.rest);
    // Without an entry this is not positive. A reading begun at 5,000 that took 2,000 ms allows
    // the next at 25,000, so a load at 9,000 waits 16,000 ms.
    const rest = (this.nextReadAt.get(channelId) ?? 0) - performance.now();
    // Members that are not shown are read in spite of the rest, or the list would stay empty until
    // it ends.
    if (rest > 0 && channelId in this.view.shown()) {
      this.rest = setTimeout(() => this.load(communityId, channelId), rest);
      return;
    }
    void this.loads.of(channelId, () => this.read(communityId, channelId)).run();
  }

  private async read(communityId: string, channelId: string): Promise<void> {
    const startedAt = performance.now();
    const changed = new Map<string, boolean>();
    this.presenceChanges.add(changed);
    // A refusal becomes a value, so the lines below still take the map out of the set.
    const response = await this.api
      .getChannelMembers(communityId, channelId)
      .catch((error: unknown) => ({ error, members: null }));
    this.presenceChanges.delete(changed);
    const duration = performance.now() - startedAt;
    if (response.members && duration > LONG_READ_MS) {
      const rest = Math.min(duration * REST_AFTER_LONG_READ, MAX_REST_MS);
      this.nextReadAt.set(channelId, startedAt + rest);
    }
    if (!this.view.isOpen(communityId, channelId)) return;
    if (!response.members) {
      this.view.setError(userErrorMessage(response.error));
      return;
    }
    const members = response.members.map((member) => {
      const online = changed.get(member.userId);
      return online === undefined ? member : { ...member, online };
    });
    // This replaces the whole record, so members of channels opened earlier are dropped.
    this.view.show({ [channelId]: members });
    this.view.setError(null);
  }

  setOnline(userId: string, online: boolean): void {
    for (const changed of this.presenceChanges) changed.set(userId, online);
    const shown = this.view.shown();
    const changed = Object.entries(shown).map(([channelId, members]) => {
      const isOther = members.some((member) => member.userId === userId && member.online !== online);
      const update = (member: CommunityMember) => (member.userId === userId ? { ...member, online } : member);
      return [channelId, isOther ? members.map(update) : members] as const;
    });
    // Lists without a change keep their identity, so a presence event that alters nothing does not
    // reach the view.
    if (changed.some(([channelId, members]) => shown[channelId] !== members)) {
      this.view.show(Object.fromEntries(changed));
    }
  }
}

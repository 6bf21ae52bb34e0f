/*
 * Sends what the user changes in communities, categories, roles and channels to the service and
 * lets failures reach the caller. Most changes end by having the known state read again through
 * the object given to the constructor. Creations go through helpers that hold on to attempts whose
 * outcome is unclear, while leaving and deleting share one path that marks the community as ending
 * for as long as it runs. An error in a removal does not count by itself: the service is asked
 * again, and the error is thrown only if the thing may still be there.
 */
import type {
  ChannelCreation,
  CommunitiesClient,
  Community,
  CommunityChannel,
  RoleFields,
} from '@nadri/api-client';
import type { StoreApi } from 'zustand/vanilla';
import { withFullNames } from './channel-order';
import type { CommunitiesServices, CommunitiesState } from './communities';
import { type Farewell, sendLastWords, Warnings } from './last-words';
import { PendingChannelCreations } from './pending-channel-creations';
import { admitRemaining } from './remaining-members';
import { UnsureCreations } from './unsure-creations';

/** What this page knows of communities, and how it learns what the user has changed. */
interface KnownCommunities {
  readonly state: Pick<StoreApi<CommunitiesState>, 'getState'>;
  refreshList(): Promise<void>;
  refresh(communityId: string): Promise<void>;
  gone(communityId: string): void;
}

/**
 * False for a voice channel and for an empty list. With text channel a and voice channel b, a
 * gives true and b gives false; a second text channel makes both false.
 */
export function isLastTextChannel(channels: readonly CommunityChannel[], channelId: string): boolean {
  const texts = channels.filter(({ type }) => type === 'text');
  return texts.length === 1 && texts[0]?.id === channelId;
}

/** What the user does to communities in dialogs, which show the failures themselves. */
export class CommunityChanges {
  private readonly api: CommunitiesClient;
  /**
   * Communities with a leave or delete under way, held in memory only.
   */
  private readonly ending = new Set<string>();
  private readonly pendingCreations: PendingChannelCreations;
  private readonly unsureCreations = new UnsureCreations();
  private readonly leavingWarnings: Warnings;

  constructor(
    private readonly services: CommunitiesServices,
    private readonly communities: KnownCommunities,
  ) {
    this.api = services.communitiesApi;
    this.pendingCreations = new PendingChannelCreations(services.storage, services.userId);
    // The user id in the key keeps the warnings of two accounts in the same storage apart.
    this.leavingWarnings = new Warnings(services.storage, `nadri:leaving:${services.userId}`);
  }

  /**
   * Undefined while the community has no record, so callers fall back to empty lists.
   */
  private record(communityId: string): Community | undefined {
    return this.communities.state.getState().records[communityId];
  }

  /** Returns the new community's id. */
  async createCommunity(name: string, description: string): Promise<string> {
    // A description of blanks only is trimmed to nothing and sent as null.
    const fields = { name: name.trim(), description: description.trim() || null };
    const { id } = await this.unsureCreations.run<Pick<Community, 'id' | 'name'>>({
      place: 'communities',
      fields,
      known: this.communities.state.getState().communities,
      read: async () => (await this.api.getCommunities()).communities,
      create: async () => (await this.api.createCommunity(fields)).community,
    });
    await this.communities.refreshList();
    return id;
  }

  async leaveCommunity(communityId: string, tell: Farewell['tell']): Promise<void> {
    const record = this.record(communityId);
    const channels = record ? withFullNames(record) : [];
    const { allSent, admitBeforeLeaving } = this.services;
    // The array is evaluated in order: the last words are done before the remaining members are
    // admitted, and both come before the request that ends the membership.
    this.leavingWarnings.tellOnce(communityId, [
      await sendLastWords(allSent, channels, tell),
      await admitRemaining(admitBeforeLeaving, channels, tell),
    ]);
    await this.end(communityId, () => this.api.leaveCommunity(communityId));
    // Reached only after success. If leaving fails, the warnings are kept for the next attempt.
    this.giveUpLeaving();
  }

  /** The user has closed the dialog in which they wanted to leave. */
  giveUpLeaving(): void {
    this.leavingWarnings.clear();
  }

  async deleteCommunity(communityId: string, typedName: string): Promise<void> {
    await this.end(communityId, () => this.api.deleteCommunity(communityId, typedName));
  }

  /** Whether the user is leaving or deleting the community. */
  isEnding(communityId: string): boolean {
    return this.ending.has(communityId);
  }

  /** After leaving or deleting a community the next one opens. */
  private async end(communityId: string, request: () => Promise<unknown>): Promise<void> {
    this.ending.add(communityId);
    // Read before the request, since the record may be gone once the community has been left.
    const channels = this.record(communityId)?.channels ?? [];
    // The service names them: an ordinary group must not count as left because it is among them.
    const chatIds = channels.map(({ chatId }) => chatId).filter((id) => !this.services.isMessengerChat(id));
    // Calls go by channel id, not chat id, and end before the request, so they stay ended even if
    // it fails.
    this.services.hangUp(channels.map(({ id }) => id));
    try {
      await request().catch(async (error) => {
        // Perhaps only the answer was lost. The list that is known may be older, or none.
        const answer = await this.api.getCommunities().catch(() => null);
        // If the request times out but the fresh list no longer has the community, the error is
        // dropped and the steps below run as after a success. If the list can't be read either,
        // the outcome is unknown and the error stands.
        if (!answer || answer.communities.some(({ id }) => id === communityId)) throw error;
      });
      this.services.onChatsLeft(chatIds);
      this.communities.gone(communityId);
      await this.communities.refreshList();
    } finally {
      // Also runs after a failure, so that the community does not remain marked. After a success
      // the mark lasts until the list has been refreshed.
      this.ending.delete(communityId);
    }
  }

  async saveCategory(communityId: string, categoryId: string | null, name: string): Promise<void> {
    const fields = { name: name.trim() };
    // Without an id the category is new; with one it is renamed, which can be repeated without
    // making a second category.
    if (categoryId) await this.api.updateCategory(communityId, categoryId, fields);
    else {
      await this.unsureCreations.run({
        place: `${communityId}:categories`,
        fields,
        known: this.record(communityId)?.categories ?? [],
        read: async () => (await this.api.getCommunity(communityId)).community.categories,
        create: async () => (await this.api.createCategory(communityId, fields)).category,
      });
    }
    await this.communities.refresh(communityId);
  }

  /**
   * Known roles come from their own part of the state, not from the community's record, and no
   * refresh follows here.
   */
  async createRole(communityId: string, fields: RoleFields): Promise<void> {
    await this.unsureCreations.run({
      place: `${communityId}:roles`,
      fields,
      known: this.communities.state.getState().roles[communityId] ?? [],
      read: async () => (await this.api.getRoles(communityId)).roles,
      create: async () => (await this.api.createRole(communityId, fields)).role,
    });
  }

  async deleteCategory(communityId: string, categoryId: string): Promise<void> {
    // The request is already under way when it is handed over; the helper only waits for it.
    await this.removeFrom(communityId, categoryId, this.api.deleteCategory(communityId, categoryId));
  }

  /** Fails only if the channel or category is still there: perhaps only the answer was lost. */
  private async removeFrom(communityId: string, id: string, request: Promise<unknown>): Promise<void> {
    // Turns a rejection into a value, so that the refresh below happens in either case.
    const failure = await request.then(
      () => null,
      (error: unknown) => error,
    );
    await this.communities.refresh(communityId);
    const { categories = [], channels = [] } = this.record(communityId) ?? {};
    // Relies on the refresh above. A failed request for a channel that is no longer in the record
    // counts as done, and so does one whose community has no record any more.
    if (failure && [...categories, ...channels].some((one) => one.id === id)) throw failure;
  }

  /** Returns the new channel's id. */
  async createChannel(
    communityId: string,
    { name, ...fields }: Omit<ChannelCreation, 'creationRequestId'>,
  ): Promise<string> {
    const request = { ...fields, name: name.trim() };
    // Shared by both kinds: for text the helper supplies the creation to send, for voice the
    // request goes out as it is, without a creationRequestId.
    const send = async (creation: ChannelCreation) =>
      (await this.api.createChannel(communityId, creation)).channel;
    // Only voice channels are compared, so a text channel of the same name can't be taken for the
    // new one.
    const voiceChannelsOf = (community?: Community) =>
      community?.channels.filter(({ type }) => type === 'voice') ?? [];
    const { id } = await (request.type === 'text'
      ? this.pendingCreations.run(communityId, request, send)
      : this.unsureCreations.run({
          place: `${communityId}:voice`,
          fields: request,
          known: voiceChannelsOf(this.record(communityId)),
          read: async () => voiceChannelsOf((await this.api.getCommunity(communityId)).community),
          create: () => send(request),
        }));
    await this.communities.refresh(communityId);
    return id;
  }

  async updateChannel(
    { communityId, id }: CommunityChannel,
    changes: Partial<Pick<CommunityChannel, 'name' | 'categoryId' | 'position'>>,
  ): Promise<void> {
    await this.api.updateChannel(communityId, id, changes);
    await this.communities.refresh(communityId);
  }

  async deleteChannel({ communityId, id }: CommunityChannel): Promise<void> {
    this.services.hangUp([id]);
    // Worked out before the removal, while the channel is still in the record, because the service
    // is told whether it is the last one.
    const isLast = isLastTextChannel(this.record(communityId)?.channels ?? [], id);
    await this.removeFrom(communityId, id, this.api.deleteChannel(communityId, id, isLast));
  }
}

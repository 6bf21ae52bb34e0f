import {
  ApiError,
  type CommunitiesClient,
  type Community,
  type CommunityChannel,
  type CommunityMember,
  type CommunityRole,
  type CommunitySummary,
} from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import { SingleRun, SingleRuns } from '../core/single-run';
import { readStoredJson } from '../core/stored-json';
import { userErrorMessage } from '../core/user-error-message';
import { ChannelMembers } from './channel-members';
import {
  type ChannelPlace,
  fullChannelName,
  layoutOf,
  type Placement,
  withCategoryMoved,
  withChannelMoved,
} from './channel-order';
import { CommunityChanges } from './community-changes';
import { CommunityMutes } from './community-mutes';
import { CommunityPins } from './community-pins';
import { HandOver, type HandOverServices } from './hand-over';
import { VoicePresence, type VoicePresenceServices } from './voice-presence';

/** What chats and messages change is read again at most this often. */
const CHAT_EVENT_PAUSE_MS = 1_000;

/** Everything is kept by the community or channel it belongs to, so a late response can't land in another one. */
export interface CommunitiesState {
  readonly communities: readonly CommunitySummary[];
  /** A load has succeeded, so an empty list means that there are no communities. */
  readonly loaded: boolean;
  readonly selectedCommunityId: string | null;
  /** The communities that were opened; each is shown at once when it is opened again. */
  readonly records: Readonly<Record<string, Community>>;
  readonly selectedChannelIds: Readonly<Record<string, string | null>>;
  readonly channelMembers: Readonly<Record<string, readonly CommunityMember[]>>;
  readonly roles: Readonly<Record<string, readonly CommunityRole[]>>;
  readonly pinnedChannelIds: Readonly<Record<string, readonly string[]>>;
  readonly collapsedCategoryIds: Readonly<Record<string, ReadonlySet<string>>>;
  /** Rises whenever others may have changed something, so that open dialogs load their own data again. */
  readonly updates: Readonly<Record<string, number>>;
  readonly loadError: string | null;
  /** Why the last move, pin or mute failed; it stays until the next one. */
  readonly actionError: { readonly title: string; readonly reason: string } | null;
  /** A new order is on its way; until it has arrived, no other one can be made. */
  readonly structureBusy: boolean;
}

export interface CommunitiesServices extends HandOverServices {
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'> & VoicePresenceServices['realtime'];
  /** The messenger's chats belong to no community. */
  isMessengerChat(chatId: string): boolean;
  /** Whether the chat is on the screen and being read. */
  isBeingRead(chatId: string): boolean;
  /** Whether a community opens with its first channel. A phone shows the list of channels first. */
  opensChannelByItself(): boolean;
  /** The open community was deleted, or the user removed from it. */
  onOpenCommunityGone(): void;
  /** The user leaves or deletes these channels, perhaps with the one in which they talk. */
  hangUp(channelIds: readonly string[]): void;
  /** The user has left these chats by leaving or deleting their community. */
  onChatsLeft(chatIds: readonly string[]): void;
}

const EMPTY: CommunitiesState = {
  communities: [],
  loaded: false,
  selectedCommunityId: null,
  records: {},
  selectedChannelIds: {},
  channelMembers: {},
  roles: {},
  pinnedChannelIds: {},
  collapsedCategoryIds: {},
  updates: {},
  loadError: null,
  actionError: null,
  structureBusy: false,
};

function without<Value>(values: Readonly<Record<string, Value>>, key: string): Record<string, Value> {
  const { [key]: _, ...others } = values;
  return others;
}

/** A message changes one count: the other channels stay the same objects, and nothing of them is drawn again. */
function withKnownChannels(community: Community, before: Community): Community {
  const known = new Map(before.channels.map((channel) => [JSON.stringify(channel), channel]));
  return {
    ...community,
    channels: community.channels.map((channel) => known.get(JSON.stringify(channel)) ?? channel),
  };
}

/** With what the other one says is unread, if both are the same community. */
function countedAs(one: CommunitySummary, other: CommunitySummary | undefined): CommunitySummary {
  return one.id === other?.id ? { ...one, unreadCount: other.unreadCount } : one;
}

export function openCommunityOf({ records, selectedCommunityId }: CommunitiesState): Community | undefined {
  return selectedCommunityId ? records[selectedCommunityId] : undefined;
}

export function openChannelOf(state: CommunitiesState): CommunityChannel | undefined {
  const community = openCommunityOf(state);
  const channelId = community && state.selectedChannelIds[community.id];
  return community?.channels.find(({ id }) => id === channelId);
}

/** Null when nothing would change. */
type Rearrange = (community: Community) => Community | null;

type Loaded = 'list' | 'record' | 'members';

const NO_ERRORS: Readonly<Record<Loaded, string | null>> = { list: null, record: null, members: null };

/** The account's communities: what they are, what is open, and the order of their channels. */
export class Communities implements AccountPart {
  readonly state = createStore<CommunitiesState>(() => EMPTY);
  readonly api: CommunitiesClient;
  readonly voice: VoicePresence;
  readonly mutes: CommunityMutes;
  readonly changes: CommunityChanges;
  readonly handOver: HandOver;
  private readonly list = new SingleRun(() => this.loadList());
  /** One load at a time of each thing, however many changes are reported. */
  private readonly loads = new SingleRuns();
  /** The record in the order that is on its way. */
  private unsaved: Community | null = null;
  /** How many communities have gone: a list that was asked for before would bring them back. */
  private losses = 0;
  /** Failures that came while another community was open. */
  private readonly untold = new Map<string, NonNullable<CommunitiesState['actionError']>>();
  private readonly pins = new Map<string, CommunityPins>();
  private readonly members: ChannelMembers;
  private pause: ReturnType<typeof setTimeout> | null = null;
  /** By chat. While messages keep coming into the channel on screen, its count is outdated as soon as it arrives. */
  private readonly reading = new Map<string, ReturnType<typeof setTimeout>>();
  /** What is read after the pause. */
  private readonly due = new Set<SingleRun>();
  /** The members' is about the open channel. */
  private loadErrors = NO_ERRORS;

  constructor(private readonly services: CommunitiesServices) {
    this.api = services.communitiesApi;
    this.voice = new VoicePresence(services);
    this.mutes = new CommunityMutes(services, (communityId) =>
      this.state.getState().records[communityId]?.channels.map(({ id }) => id),
    );
    this.changes = new CommunityChanges(services, {
      state: this.state,
      refreshList: () => this.list.run(),
      refresh: (communityId) => this.refresh(communityId),
      gone: (communityId) => this.gone(communityId),
    });
    this.handOver = new HandOver(services);
    this.members = new ChannelMembers(this.api, {
      isOpen: (communityId, channelId) => this.isOpen(communityId, channelId),
      shown: () => this.state.getState().channelMembers,
      show: (channelMembers) => this.state.setState({ channelMembers }),
      setError: (error) => this.setLoadError('members', error),
    });
  }

  start(): () => void {
    const { realtime, userId, isMessengerChat } = this.services;
    const chatChanged = ({ chatId }: { chatId: string }) => {
      if (!isMessengerChat(chatId)) void this.chatChanged(chatId);
    };
    const gone = ({ communityId }: { communityId: string }) => {
      this.gone(communityId);
      void this.list.run();
    };
    const stops = [this.voice.start(), this.mutes.start(), this.handOver.start()];
    const unsubscribe = subscribeRealtime(realtime, {
      'community:updated': ({ communityId }) => {
        if (this.isOpen(communityId)) this.othersChanged();
      },
      'community:removed': gone,
      'community:deleted': gone,
      'message:new': chatChanged,
      'message:deleted': chatChanged,
      'mls:event': chatChanged,
      'chat:updated': chatChanged,
      // With what was unread there.
      'chat:removed': chatChanged,
      'chat:read': (event) => {
        if (event.userId === userId) chatChanged(event);
      },
      'presence:user_online': ({ userId: id }) => this.members.setOnline(id, true),
      'presence:user_offline': ({ userId: id }) => this.members.setOnline(id, false),
      'realtime:ready': () => {
        // The service doesn't repeat what it reported during an outage.
        this.othersChanged();
        void this.handOver.tidyUp();
      },
    });
    // An error from before would hide that everything is being loaded now.
    this.loadErrors = NO_ERRORS;
    this.state.setState({ loadError: null });
    this.reload();
    return () => {
      unsubscribe();
      for (const stop of stops) stop();
      if (this.pause) clearTimeout(this.pause);
      this.pause = null;
      for (const timer of this.reading.values()) clearTimeout(timer);
      this.members.stop();
    };
  }

  /** What is open and all that belongs to it. */
  readonly reload = (): void => {
    void this.list.run();
    const { selectedCommunityId } = this.state.getState();
    if (selectedCommunityId) void this.refresh(selectedCommunityId);
  };

  // Reading

  private async loadList(): Promise<void> {
    const openBefore = this.state.getState().selectedCommunityId;
    const { losses } = this;
    try {
      const { communities } = await this.api.getCommunities();
      // Each loss asks for another one.
      if (this.losses !== losses) return;
      const before = this.state.getState();
      const known = before.communities.map(({ id }) => id);
      // What is unread in the open one is told by its record if that can be read: it may be newer than this response.
      const open = this.loadErrors.record
        ? undefined
        : (before.communities.find(({ id }) => this.isOpen(id)) ?? openCommunityOf(before));
      this.state.setState({ communities: communities.map((one) => countedAs(one, open)), loaded: true });
      this.setLoadError('list', null);
      // The service may have said so during an outage. One that was opened meanwhile may have been joined since this
      // response, and comes with the next one.
      for (const id of new Set([...known, openBefore])) {
        if (id && !communities.some((one) => one.id === id)) this.gone(id);
      }
      if (!this.state.getState().selectedCommunityId) this.select(communities[0]?.id ?? null);
    } catch (error) {
      this.setLoadError('list', userErrorMessage(error));
    }
  }

  /** One load must not hide that another has failed. */
  private setLoadError(what: Loaded, error: string | null): void {
    this.loadErrors = { ...this.loadErrors, [what]: error };
    const { list, record, members } = this.loadErrors;
    this.state.setState({ loadError: list ?? record ?? members });
  }

  /**
   * Reads a community, its roles and the members of its open channel again. Resolves without those: they may be
   * thousands, and a dialog waits for this.
   */
  async refresh(communityId: string): Promise<void> {
    void this.loads.of(`roles:${communityId}`, () => this.readRoles(communityId)).run();
    void this.pinsOf(communityId).load();
    await this.recordLoad(communityId).run();
    const channelId = this.state.getState().selectedChannelIds[communityId];
    if (channelId) this.members.load(communityId, channelId);
  }

  /** After the user has changed a member, and wants to see it. */
  membersChanged(communityId: string): void {
    this.members.endRest();
    void this.refresh(communityId);
  }

  private recordLoad(communityId: string): SingleRun {
    return this.loads.of(`record:${communityId}`, () => this.readRecord(communityId));
  }

  private async readRecord(communityId: string): Promise<void> {
    const record = () => this.state.getState().records[communityId];
    const before = record();
    const openBefore = this.state.getState().selectedChannelIds[communityId];
    try {
      const response = await this.api.getCommunity(communityId);
      // It would bring the old order back.
      if (record() !== before || before === this.unsaved) return;
      const community = before ? withKnownChannels(response.community, before) : response.community;
      const openNow = this.state.getState().selectedChannelIds[communityId];
      // One that was opened meanwhile may be newer than this response, and comes with the next one.
      const isNew = openNow && openNow !== openBefore;
      const channelId = isNew ? openNow : this.channelToShow(community, openNow);
      this.state.setState((state) => ({
        records: { ...state.records, [communityId]: community },
        selectedChannelIds: { ...state.selectedChannelIds, [communityId]: channelId },
      }));
      if (!this.isOpen(communityId)) return;
      this.state.setState(({ communities }) => ({
        communities: communities.map((one) => countedAs(one, community)),
      }));
      this.setLoadError('record', null);
      void this.mutes.load(communityId);
    } catch (error) {
      if (!this.isOpen(communityId)) return;
      this.setLoadError('record', userErrorMessage(error));
      // Until the record can be read again, the list tells what is unread.
      this.readSoon(this.list);
    }
  }

  /** As it is called outside of its community. */
  channelName(chatId: string): string | undefined {
    const community = this.communityOf(chatId);
    const channel = this.channelOf(chatId);
    return community && channel && `${community.name} · #${fullChannelName(community, channel)}`;
  }

  private channelToShow({ channels }: Community, selectedId: string | null | undefined): string | null {
    if (selectedId && channels.some(({ id }) => id === selectedId)) return selectedId;
    if (!this.services.opensChannelByItself()) return null;
    return channels[0]?.id ?? null;
  }

  private isOpen(communityId: string, channelId?: string): boolean {
    const { selectedChannelIds, selectedCommunityId } = this.state.getState();
    if (selectedCommunityId !== communityId) return false;
    return !channelId || selectedChannelIds[communityId] === channelId;
  }

  private async readRoles(communityId: string): Promise<void> {
    const response = await this.api.getRoles(communityId).catch(() => null);
    if (response)
      this.state.setState(({ roles }) => ({ roles: { ...roles, [communityId]: response.roles } }));
  }

  // Events of the service

  /** Reads also what open dialogs have loaded: saved as it is, it would undo the changes of others. */
  private othersChanged(): void {
    const { selectedCommunityId: id } = this.state.getState();
    if (id) this.state.setState(({ updates }) => ({ updates: { ...updates, [id]: (updates[id] ?? 0) + 1 } }));
    this.reload();
  }

  private communityOf(chatId: string): Community | undefined {
    const { records } = this.state.getState();
    return Object.values(records).find(({ channels }) => channels.some((one) => one.chatId === chatId));
  }

  channelOf(chatId: string): CommunityChannel | undefined {
    return this.communityOf(chatId)?.channels.find((one) => one.chatId === chatId);
  }

  /** Returns whether it could be read. */
  async refreshChannel(chatId: string): Promise<boolean> {
    const community = this.communityOf(chatId);
    if (community) await this.recordLoad(community.id).run();
    return this.communityOf(chatId) !== community;
  }

  private async chatChanged(chatId: string): Promise<void> {
    const { selectedCommunityId: id } = this.state.getState();
    const find = () => id && this.state.getState().records[id]?.channels.find((one) => one.chatId === chatId);
    if (!find()) this.readSoon(this.list);
    if (!id) return;
    const record = this.recordLoad(id);
    // One that is on its way may be older than this.
    await record.settled();
    const channel = find();
    if (!channel) return;
    if (!this.services.isBeingRead(chatId)) {
      this.readSoon(record);
      return;
    }
    clearTimeout(this.reading.get(chatId));
    // A message that is read at once changes no count.
    if (channel.unreadCount === 0 && !this.loadErrors.record) return;
    const timer = setTimeout(() => void record.run(), CHAT_EVENT_PAUSE_MS);
    this.reading.set(chatId, timer);
  }

  private readSoon(load: SingleRun): void {
    this.due.add(load);
    this.pause ??= setTimeout(() => {
      this.pause = null;
      for (const load of this.due) void load.run();
      this.due.clear();
    }, CHAT_EVENT_PAUSE_MS);
  }

  /** Ignores the lists that are on their way. Whoever knows it from an event or an answer asks for a new one. */
  private gone(communityId: string): void {
    const wasOpen = this.isOpen(communityId);
    this.losses += 1;
    this.mutes.drop(communityId);
    this.untold.delete(communityId);
    this.state.setState((state) => ({
      communities: state.communities.filter(({ id }) => id !== communityId),
      records: without(state.records, communityId),
      selectedChannelIds: without(state.selectedChannelIds, communityId),
    }));
    if (!wasOpen) return;
    this.select(this.state.getState().communities[0]?.id ?? null);
    if (!this.changes.isEnding(communityId)) this.services.onOpenCommunityGone();
  }

  // What is open

  /** In one step, so that no listener sees a community without its channel. */
  private select(communityId: string | null, channelId?: string | null): void {
    const { collapsedCategoryIds, records, selectedChannelIds, selectedCommunityId } = this.state.getState();
    this.loadErrors = { ...NO_ERRORS, list: this.loadErrors.list };
    const change = {
      selectedCommunityId: communityId,
      loadError: this.loadErrors.list,
      actionError: this.untold.get(communityId ?? '') ?? null,
    };
    this.untold.delete(communityId ?? '');
    // From now on it tells what is unread in the one that was open.
    if (selectedCommunityId) this.readSoon(this.list);
    if (!communityId) {
      this.state.setState(change);
      return;
    }
    const record = records[communityId];
    const known = selectedChannelIds[communityId];
    const shown = channelId ?? (record ? this.channelToShow(record, known) : (known ?? null));
    this.state.setState({
      ...change,
      selectedChannelIds: { ...selectedChannelIds, [communityId]: shown },
      collapsedCategoryIds: collapsedCategoryIds[communityId]
        ? collapsedCategoryIds
        : { ...collapsedCategoryIds, [communityId]: this.storedCollapsed(communityId) },
    });
    void this.refresh(communityId);
  }

  private storedCollapsed(communityId: string): ReadonlySet<string> {
    const stored = readStoredJson(this.services.storage, collapsedKey(communityId));
    return new Set(Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []);
  }

  /** Without a channel the community opens where it was left. */
  open(communityId: string, channelId?: string | null): void {
    const { selectedCommunityId, selectedChannelIds, records, communities } = this.state.getState();
    if (selectedCommunityId !== communityId) this.select(communityId, channelId);
    else if (channelId && selectedChannelIds[communityId] !== channelId) {
      this.state.setState({ selectedChannelIds: { ...selectedChannelIds, [communityId]: channelId } });
      this.setLoadError('members', null);
      // A channel that is not in the record yet comes with the next one.
      const isKnown = records[communityId]?.channels.some(({ id }) => id === channelId);
      if (isKnown) this.members.load(communityId, channelId);
      else void this.refresh(communityId);
    }
    if (!communities.some(({ id }) => id === communityId)) void this.list.run();
  }

  /** Back to the list of channels, where only one of the two has room. */
  closeChannel(): void {
    this.state.setState({ selectedChannelIds: {} });
  }

  toggleCategoryCollapsed(communityId: string, categoryId: string): void {
    const ids = new Set(this.state.getState().collapsedCategoryIds[communityId]);
    if (!ids.delete(categoryId)) ids.add(categoryId);
    this.state.setState(({ collapsedCategoryIds }) => ({
      collapsedCategoryIds: { ...collapsedCategoryIds, [communityId]: ids },
    }));
    try {
      this.services.storage.setItem(collapsedKey(communityId), JSON.stringify([...ids]));
    } catch {
      // It stays as it is until the next start.
    }
  }

  // The order of categories and channels

  moveChannel(communityId: string, channelId: string, place: ChannelPlace): Promise<void> {
    return this.reorder(communityId, (community) => withChannelMoved(community, channelId, place));
  }

  moveCategory(
    communityId: string,
    categoryId: string,
    neighbourId: string,
    placement: Placement,
  ): Promise<void> {
    return this.reorder(communityId, (community) =>
      withCategoryMoved(community, categoryId, neighbourId, placement),
    );
  }

  private async reorder(communityId: string, rearrange: Rearrange): Promise<void> {
    if (this.state.getState().structureBusy) return;
    this.state.setState({ structureBusy: true, actionError: null });
    const save = () => this.saveOrder(communityId, rearrange);
    try {
      await save().catch(async (error) => {
        if (!(error instanceof ApiError && error.status === 409)) throw error;
        // Another admin was faster. The place is next to a channel, wherever that is now.
        await this.recordLoad(communityId).run();
        await save();
      });
    } catch (error) {
      this.fail(communityId, 'Не удалось изменить порядок каналов', error);
    }
    this.state.setState({ structureBusy: false });
    await this.recordLoad(communityId).run();
  }

  private async saveOrder(communityId: string, rearrange: Rearrange): Promise<void> {
    const before = this.state.getState().records[communityId];
    const after = before && rearrange(before);
    if (!after) return;
    this.unsaved = after;
    this.setRecord(after);
    try {
      const response = await this.api.reorderStructure(communityId, {
        expectedCommunityUpdatedAt: before.updatedAt,
        ...layoutOf(after),
      });
      this.setRecord({ ...after, updatedAt: response?.communityUpdatedAt ?? after.updatedAt });
    } catch (error) {
      this.setRecord(before);
      throw error;
    } finally {
      this.unsaved = null;
    }
  }

  togglePin({ communityId, id }: CommunityChannel): Promise<void> {
    this.dismissError();
    return this.pinsOf(communityId).toggle(id);
  }

  /** Puts a pinned channel in another one's place. */
  movePinned(communityId: string, channelId: string, targetId: string): Promise<void> {
    this.dismissError();
    return this.pinsOf(communityId).move(channelId, targetId);
  }

  private pinsOf(communityId: string): CommunityPins {
    const known = this.pins.get(communityId);
    if (known) return known;
    const pins = new CommunityPins(this.api, communityId, {
      show: (channelIds) =>
        this.state.setState(({ pinnedChannelIds }) => ({
          pinnedChannelIds: { ...pinnedChannelIds, [communityId]: channelIds },
        })),
      fail: (error) => this.fail(communityId, 'Не удалось изменить закреплённые каналы', error),
    });
    this.pins.set(communityId, pins);
    return pins;
  }

  async toggleMuted(communityId: string): Promise<void> {
    this.dismissError();
    try {
      await this.mutes.toggle(communityId);
    } catch (error) {
      this.fail(communityId, 'Не удалось изменить уведомления', error);
    }
  }

  private setRecord(record: Community): void {
    this.state.setState(({ records }) =>
      records[record.id] ? { records: { ...records, [record.id]: record } } : {},
    );
  }

  /** Shows it over the channels of the community, once that is open. */
  fail(communityId: string, title: string, error: unknown): void {
    const actionError = { title, reason: userErrorMessage(error) };
    if (this.isOpen(communityId)) this.state.setState({ actionError });
    else this.untold.set(communityId, actionError);
  }

  readonly dismissError = (): void => this.state.setState({ actionError: null });
}

const collapsedKey = (communityId: string) => `nadri:community:${communityId}:collapsed-categories`;

import type { Communities } from '../../communities/communities';
import type { AccountPart } from '../../core/account-part';
import type { PersonReference } from '../../core/page-actions';
import type { PushTrace } from '../../platform/browser/push/push-trace';
import { closeTopLayer, countLayers, subscribeToLayers } from '../../ui/layers';
import type { Navigation, WorkspaceName } from '../window/navigation';
import { type NavigationTarget, navigationUrl, parseNavigation } from './browser-address';

/** Somebody there is no chat with yet has no address. */
type Place = NavigationTarget | { readonly kind: 'person'; readonly person: PersonReference };

/** What one entry of the browser's history stands for. */
interface Entry {
  /** Whoever signs in next can go back to it, too. */
  readonly userId: string;
  readonly place: Place;
  /** How many dialogs, menus and the like lie over the place: each has an entry of its own. */
  readonly layers: number;
  /** Its distance from the first entry. */
  readonly index: number;
  /** The entry before it is the list from which the place was opened. */
  readonly isOverList: boolean;
}

const STATE_KEY = 'nadriNavigation';
/** A dialog that replaces a menu doesn't open in the same moment. */
const SETTLE_MS = 50;
/** The browser doesn't say when it refuses to move. A busy one takes seconds. */
const TRAVEL_LIMIT_MS = 3_000;

const isSamePlace = (one: Place, other: Place) => JSON.stringify(one) === JSON.stringify(other);

function workspaceOf(place: Place): WorkspaceName {
  if (place.kind === 'root') return place.workspace;
  return place.kind === 'community-channel' ? 'community' : 'messenger';
}

const listOf = (place: Place): NavigationTarget => ({ kind: 'root', workspace: workspaceOf(place) });

/**
 * Makes the browser's history and address follow the window. Entries are only added for what has been opened, never
 * while going back: browsers skip entries that a page adds without a click.
 */
export class BrowserHistory implements AccountPart {
  private entry!: Entry;
  private settling: ReturnType<typeof setTimeout> | undefined;
  /** Set while the browser is on its way to an entry that was chosen here. */
  private travelling: ReturnType<typeof setTimeout> | undefined;
  /** Where a start without the service should have led. */
  private postponed: { readonly place: Place; readonly isWanted: () => boolean } | null = null;

  constructor(
    private readonly navigation: Navigation,
    private readonly communities: Pick<Communities, 'state'>,
    private readonly services: {
      readonly userId: string;
      isSavedOnly(): boolean;
      readonly trace: Pick<PushTrace, 'recordLifecycle'> | undefined;
    },
  ) {}

  start(): () => void {
    this.entry = this.currentEntry();
    const { postponed } = this;
    // A list took its place, and the user has opened nothing since.
    const isList = this.shownPlace().kind === 'root' && countLayers() === 0;
    const place = isList && postponed?.isWanted() ? postponed.place : this.entry.place;
    if (!isSamePlace(place, this.shownPlace())) this.show(place);
    this.postponed = this.services.isSavedOnly() ? { place, isWanted: this.navigation.beginLookup() } : null;
    // A link may lead right into a chat, from which "back" leads to the list.
    const isFirst = !this.storedEntry() && this.isCompact();
    const first = isFirst ? { ...this.entry, place: listOf(place) } : this.entry;
    this.write('replaceState', first, 'APP_INITIALIZE');
    const stops = [
      this.navigation.state.subscribe(this.settleSoon),
      this.communities.state.subscribe(this.settleSoon),
      subscribeToLayers(() => {
        if (countLayers() > this.entry.layers) this.settle();
        else this.settleSoon();
      }),
    ];
    window.addEventListener('popstate', this.moved);
    this.settleSoon();
    return () => {
      for (const stop of stops) stop();
      window.removeEventListener('popstate', this.moved);
      clearTimeout(this.settling);
      this.arrive();
    };
  }

  /** The next account has other chats. */
  async forget(): Promise<void> {
    history.replaceState(null, '', navigationUrl({ kind: 'root', workspace: 'messenger' }, location.href));
  }

  private storedEntry(): Entry | undefined {
    const entry: Entry | undefined = history.state?.[STATE_KEY];
    return entry?.userId === this.services.userId ? entry : undefined;
  }

  private currentEntry(): Entry {
    const { userId } = this.services;
    const place = parseNavigation(location.href);
    return this.storedEntry() ?? { userId, place, layers: 0, index: 0, isOverList: false };
  }

  private isCompact(): boolean {
    return this.navigation.state.getState().layout !== 'wide';
  }

  private shownPlace(): Place {
    const { activeWorkspace, compactPane, selectedChatId, directDraftUser } =
      this.navigation.state.getState();
    const list: Place = { kind: 'root', workspace: activeWorkspace };
    if (this.isCompact() && compactPane === 'list') return list;
    if (activeWorkspace === 'community') {
      const { selectedCommunityId: communityId, selectedChannelIds } = this.communities.state.getState();
      const channelId = communityId && selectedChannelIds[communityId];
      return channelId ? { kind: 'community-channel', communityId, channelId } : list;
    }
    if (selectedChatId) return { kind: 'chat', chatId: selectedChatId };
    return directDraftUser ? { kind: 'person', person: directDraftUser } : list;
  }

  private show(place: Place): void {
    const { navigation } = this;
    if (place.kind === 'chat') navigation.showChat(place.chatId);
    else if (place.kind === 'person') navigation.openPerson(place.person);
    else if (place.kind === 'root') navigation.showList(place.workspace);
    else navigation.showChannel(place.communityId, place.channelId);
  }

  /** From such a place the window would move on, and "back" lead there again and again. */
  private isGone(place: Place): boolean {
    if (place.kind === 'chat') return this.navigation.hasLostChat(place.chatId);
    if (place.kind !== 'community-channel') return false;
    const { loaded, communities, records } = this.communities.state.getState();
    if (loaded && !communities.some(({ id }) => id === place.communityId)) return true;
    return records[place.communityId]?.channels.every(({ id }) => id !== place.channelId) ?? false;
  }

  /** The user went back or forward, or the browser has reached an entry that was chosen here. */
  private readonly moved = (): void => {
    const isBack = this.currentEntry().index < this.entry.index;
    this.entry = this.currentEntry();
    if (this.travelling) {
      this.arrive();
      this.settle();
      return;
    }
    if (countLayers() > 0) {
      if (isBack) closeTopLayer();
    } else if (isBack || !this.isCompact()) {
      const { place } = this.entry;
      this.show(this.isGone(place) ? listOf(place) : place);
      this.settle(false);
    }
    this.settleSoon();
  };

  private readonly settleSoon = (): void => {
    clearTimeout(this.settling);
    this.settling = setTimeout(() => this.settle(), SETTLE_MS);
  };

  /** Takes the next step towards a history that fits what is shown. */
  private settle(mayAdd = true): void {
    if (this.travelling) return;
    const { entry } = this;
    const place = this.shownPlace();
    if (isSamePlace(entry.place, place)) {
      const missing = countLayers() - entry.layers;
      if (missing < 0) this.travel(missing);
      if (missing > 0) {
        this.write('pushState', { ...entry, layers: entry.layers + 1, index: entry.index + 1 });
        this.settle();
      }
      return;
    }
    if (entry.layers > 0) this.travel(-entry.layers);
    else if (entry.isOverList && this.isCompact() && place.kind === 'root') this.travel(-1);
    else {
      if (mayAdd && this.isStep(entry.place, place)) {
        const isOverList = this.isCompact() && place.kind !== 'root';
        this.write('pushState', { ...entry, place, layers: 0, index: entry.index + 1, isOverList });
      } else {
        const isLeft = this.isCompact() && place.kind === 'root';
        this.write('replaceState', { ...entry, place }, isLeft ? 'INTERNAL_BACK' : 'APP_NAVIGATION');
      }
      this.settle();
    }
  }

  /** Whether "back" should lead from one place to the other. */
  private isStep(from: Place, to: Place): boolean {
    if (this.isCompact()) return from.kind === 'root';
    // A chat with that person has begun, or a list has opened its first chat by itself.
    return from.kind !== 'person' && !(from.kind === 'root' && workspaceOf(from) === workspaceOf(to));
  }

  private write(how: 'pushState' | 'replaceState', entry: Entry, reason = 'APP_NAVIGATION'): void {
    this.entry = entry;
    const target = entry.place.kind === 'person' ? listOf(entry.place) : entry.place;
    history[how]({ ...history.state, [STATE_KEY]: entry }, '', navigationUrl(target, location.href));
    const actionResult = how === 'pushState' ? 'PUSH_STATE' : 'REPLACE_STATE';
    this.services.trace?.recordLifecycle('HISTORY_MUTATION', { reason, actionResult });
  }

  private travel(distance: number): void {
    this.travelling = setTimeout(() => this.arrive(), TRAVEL_LIMIT_MS);
    history.go(distance);
  }

  private arrive(): void {
    clearTimeout(this.travelling);
    this.travelling = undefined;
  }
}

import type { Chat } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { Chats } from '../../chats/chats';
import type { ChatListState } from '../../chats/list/chat-list';
import type { AccountPart } from '../../core/account-part';
import type { PersonReference, SettingsSectionId } from '../../core/page-actions';
import { closeTopLayer } from '../../ui/layers';
import type { Layout, Screen } from './screen';

export type WorkspaceName = 'messenger' | 'community';

export type WindowDialog =
  | { readonly kind: 'settings'; readonly section?: SettingsSectionId | undefined }
  | { readonly kind: 'profile'; readonly userId: string; readonly voiceChannelName?: string | undefined }
  | { readonly kind: 'new-chat'; readonly mode: 'direct' | 'group' }
  | { readonly kind: 'group'; readonly chatId: string }
  | { readonly kind: 'meeting'; readonly link?: string | undefined };

export interface NavigationState {
  readonly layout: Layout;
  readonly activeWorkspace: WorkspaceName;
  /** Which of the two a window shows that has no room for both. */
  readonly compactPane: 'list' | 'chat';
  /** The messenger's chat; it stays while the user is in the community workspace. */
  readonly selectedChatId: string | null;
  /** In place of a chat: somebody there is no chat with yet. */
  readonly directDraftUser: PersonReference | null;
  /** The channel that the community workspace was last asked to open. */
  readonly requestedChannel: { readonly communityId: string; readonly channelId: string | null } | null;
  /** The chat of the community channel whose messages are shown. */
  readonly channelChatId: string | null;
  /** An invitation into a group lies in the chat's place. */
  readonly groupInvitationShown: boolean;
  /** The last one lies on top. */
  readonly openDialogs: readonly WindowDialog[];
  readonly sidebarSearchOpen: boolean;
  readonly chatSearchQuery: string;
  /** Changes whenever the open chat's text field should get the focus. */
  readonly writing: object | null;
  /** Why a link or notification led nowhere. */
  readonly navigationError: string | null;
  /** Changes whenever the user goes somewhere, unlike a chat or channel that opens by itself. */
  readonly lastMove: number;
}

/** The chat whose messages the window shows, whether or not anybody looks at it. */
export function shownChatOf(state: NavigationState): string | null {
  const isShown = !state.groupInvitationShown && (state.layout === 'wide' || state.compactPane === 'chat');
  if (!isShown) return null;
  return state.activeWorkspace === 'messenger' ? state.selectedChatId : state.channelChatId;
}

export interface NavigationServices {
  readonly chats: Pick<Chats, 'list' | 'conversation'> & {
    /** Whose messages the user sees this moment, so that they count as read. */
    setVisibleChat(chatId: string | null): void;
  };
  readonly screen: Screen;
}

/** Where the window is: its workspace, the open chat or person, and the dialogs over them. */
export class Navigation implements AccountPart {
  readonly state = createStore<NavigationState>(() => ({
    layout: 'wide',
    activeWorkspace: 'messenger',
    compactPane: 'list',
    selectedChatId: null,
    directDraftUser: null,
    requestedChannel: null,
    channelChatId: null,
    groupInvitationShown: false,
    openDialogs: [],
    sidebarSearchOpen: false,
    chatSearchQuery: '',
    writing: null,
    navigationError: null,
    lastMove: 0,
  }));
  private moves = 0;
  private isAwaitingPush = false;

  constructor(private readonly services: NavigationServices) {}

  start(): () => void {
    const { chats, screen } = this.services;
    const followScreen = () => this.change({ layout: screen.layout() });
    const stops = [
      screen.subscribe(followScreen),
      chats.list.state.subscribe((list, before) => this.followList(list, before)),
    ];
    followScreen();
    return () => {
      for (const stop of stops) stop();
      chats.setVisibleChat(null);
    };
  }

  /** For a target that takes a while to find. The returned function says whether the user still waits for it. */
  beginLookup(): () => boolean {
    const move = ++this.moves;
    return () => move === this.moves;
  }

  /** While a clicked notification may still lead to a chat, no other one opens by itself. */
  awaitPush(isAwaitingPush: boolean): void {
    this.isAwaitingPush = isAwaitingPush;
    this.change({});
  }

  private move(change: Partial<NavigationState> & Pick<NavigationState, 'activeWorkspace'>): void {
    this.moves += 1;
    // What was looked for there would hide what the other workspace lists.
    const isElsewhere = change.activeWorkspace !== this.state.getState().activeWorkspace;
    this.change({
      lastMove: this.moves,
      navigationError: null,
      groupInvitationShown: false,
      ...(isElsewhere && { chatSearchQuery: '' }),
      ...change,
    });
  }

  private change(change: Partial<NavigationState>): void {
    const state = { ...this.state.getState(), ...change };
    const selectedChatId = state.selectedChatId ?? this.firstChatFor(state);
    const isEmpty = state.activeWorkspace === 'messenger' && !selectedChatId && !state.directDraftUser;
    const compactPane = isEmpty ? 'list' : state.compactPane;
    this.state.setState({ ...change, selectedChatId, compactPane });
    // A listener may have moved on from there already.
    this.services.chats.setVisibleChat(this.visibleIn(this.state.getState()));
  }

  /** Opens by itself, but not over the list that somebody reads in a narrow window. */
  private firstChatFor({ layout, activeWorkspace, directDraftUser }: NavigationState): string | null {
    const { chats } = this.services.chats.list.state.getState();
    if (this.isAwaitingPush || directDraftUser || layout === 'phone' || activeWorkspace !== 'messenger')
      return null;
    return chats[0]?.id ?? null;
  }

  private visibleIn(state: NavigationState): string | null {
    return this.services.screen.isInView() ? shownChatOf(state) : null;
  }

  private followList(list: ChatListState, before: ChatListState): void {
    if (list.chats === before.chats) return;
    const { selectedChatId, directDraftUser } = this.state.getState();
    if (selectedChatId && !this.knowsChat(selectedChatId)) {
      if (before.chats.some(({ id }) => id === selectedChatId)) {
        this.leaveChat();
        return;
      }
      // The page's address may have named any chat, but a chat just made may be missing in the first list, too.
      if (list.loaded && !before.loaded) void this.leaveIfStillMissing(selectedChatId);
    }
    // What is being written there must not end up in a plain chat.
    const chatId = directDraftUser && this.chatsWith(directDraftUser.userId).protected;
    this.change(chatId ? { selectedChatId: chatId, directDraftUser: null } : {});
  }

  private async leaveIfStillMissing(chatId: string): Promise<void> {
    await this.services.chats.list.refresh();
    if (this.state.getState().selectedChatId === chatId && !this.knowsChat(chatId)) this.leaveChat();
  }

  private leaveChat(): void {
    const { activeWorkspace, openDialogs } = this.state.getState();
    this.change({
      selectedChatId: null,
      openDialogs: openDialogs.filter(({ kind }) => kind !== 'group'),
      // Otherwise a channel may be open there.
      ...(activeWorkspace === 'messenger' && { compactPane: 'list' }),
    });
  }

  private chatsWith(userId: string): { protected?: string; plain?: string } {
    const { chats, chatCryptoModes } = this.services.chats.list.state.getState();
    const shared = chats.filter((chat) => chat.type === 'direct' && chat.directUserId === userId);
    const isPlain = ({ id, cryptoMode }: Chat) => (chatCryptoModes[id] ?? cryptoMode) === 'legacy_plain';
    return { protected: shared.find((chat) => !isPlain(chat))?.id, plain: shared.find(isPlain)?.id };
  }

  readonly knowsChat = (chatId: string): boolean =>
    this.services.chats.list.state.getState().chats.some(({ id }) => id === chatId);

  /** False while the list is still to come. */
  readonly hasLostChat = (chatId: string): boolean =>
    this.services.chats.list.state.getState().loaded && !this.knowsChat(chatId);

  readonly isMeetingOpen = (): boolean => this.lastingDialogs.length > 0;

  /** A meeting goes on whatever is opened behind it, such as the chat of a notification. */
  private get lastingDialogs(): readonly WindowDialog[] {
    return this.state.getState().openDialogs.filter(({ kind }) => kind === 'meeting');
  }

  // What any part of the page may ask

  readonly openChat = (chatId: string, messageId?: string): void => {
    this.showChat(chatId, { writing: {} });
    if (messageId) void this.services.chats.conversation(chatId).jumpTo(messageId);
  };

  /** For the chat list, where the user may go on with the arrow keys. */
  readonly showChat = (chatId: string, change: Partial<NavigationState> = {}): void => {
    const { chats } = this.services;
    this.move({
      ...change,
      activeWorkspace: 'messenger',
      compactPane: 'chat',
      selectedChatId: chatId,
      directDraftUser: null,
      sidebarSearchOpen: false,
      openDialogs: this.lastingDialogs,
    });
    if (!this.knowsChat(chatId)) void chats.list.refresh();
  };

  readonly openPerson = (person: PersonReference): void => {
    const chats = this.chatsWith(person.userId);
    const chatId = chats.protected ?? chats.plain;
    if (chatId) {
      this.openChat(chatId);
      return;
    }
    this.move({
      activeWorkspace: 'messenger',
      compactPane: 'chat',
      selectedChatId: null,
      directDraftUser: person,
      writing: {},
      sidebarSearchOpen: false,
      openDialogs: this.lastingDialogs,
    });
  };

  readonly focusTextField = (): void => this.change({ writing: {} });

  readonly openChannel = (communityId: string, channelId?: string): void =>
    this.showChannel(communityId, channelId, { writing: {} });

  /** For the list of channels, where the user may go on as in that of chats. */
  readonly showChannel = (
    communityId: string,
    channelId?: string,
    change: Partial<NavigationState> = {},
  ): void => {
    this.move({
      ...change,
      activeWorkspace: 'community',
      compactPane: channelId ? 'chat' : 'list',
      requestedChannel: { communityId, channelId: channelId ?? null },
      sidebarSearchOpen: false,
      openDialogs: this.lastingDialogs,
    });
  };

  /** Follows what the community workspace shows. Without a channel to wait for, its list is shown. */
  showChannelChat(channelChatId: string | null, isExpected: boolean): void {
    const { activeWorkspace, compactPane, ...state } = this.state.getState();
    const isMissing = activeWorkspace === 'community' && !channelChatId && !isExpected;
    const pane = isMissing ? 'list' : compactPane;
    if (channelChatId !== state.channelChatId || pane !== compactPane) {
      this.change({ channelChatId, compactPane: pane });
    }
  }

  readonly openProfile = (userId: string, voiceChannelName?: string): void =>
    this.openDialog({ kind: 'profile', userId, voiceChannelName });

  /** Who is behind a chat. */
  readonly openDetails = ({ id, type, directUserId }: Chat): void => {
    if (type === 'group') this.openDialog({ kind: 'group', chatId: id });
    else if (directUserId) this.openProfile(directUserId);
  };

  readonly openSettings = (section?: SettingsSectionId): void => {
    // A profile may lie over settings that are open already, and hide the section.
    this.closeDialog('profile');
    this.openDialog({ kind: 'settings', section });
  };

  // What the frame's own controls do

  readonly openDialog = (dialog: WindowDialog): void => {
    const { openDialogs } = this.state.getState();
    this.change({ openDialogs: [...openDialogs.filter(({ kind }) => kind !== dialog.kind), dialog] });
  };

  readonly closeDialog = (kind: WindowDialog['kind']): void => {
    this.change({ openDialogs: this.state.getState().openDialogs.filter((dialog) => dialog.kind !== kind) });
  };

  /** The open community has been taken away. */
  readonly leaveCommunities = (): void => {
    if (this.state.getState().activeWorkspace !== 'community') return;
    this.move({ activeWorkspace: 'messenger', compactPane: 'list' });
  };

  showWorkspace(activeWorkspace: WorkspaceName): void {
    this.move({ activeWorkspace });
  }

  /** The navigation bar: on a phone a chat is closed by leaving it. */
  showList(activeWorkspace: WorkspaceName): void {
    const isPhone = this.state.getState().layout === 'phone';
    this.move({
      activeWorkspace,
      compactPane: 'list',
      sidebarSearchOpen: false,
      chatSearchQuery: '',
      openDialogs: this.lastingDialogs,
      ...(isPhone && { selectedChatId: null, directDraftUser: null }),
    });
  }

  /** Closes what lies on top, else leaves the chat for the list. */
  readonly back = (): void => {
    if (!closeTopLayer()) this.showList(this.state.getState().activeWorkspace);
  };

  readonly toggleSidebarSearch = (): void => {
    this.change({ sidebarSearchOpen: !this.state.getState().sidebarSearchOpen, chatSearchQuery: '' });
  };

  readonly searchChats = (chatSearchQuery: string): void => this.change({ chatSearchQuery });

  showGroupInvitation(groupInvitationShown: boolean): void {
    if (groupInvitationShown)
      this.move({ groupInvitationShown, activeWorkspace: 'messenger', openDialogs: this.lastingDialogs });
    else if (this.state.getState().groupInvitationShown) this.change({ groupInvitationShown });
  }

  readonly showError = (navigationError: string | null): void => this.change({ navigationError });
}

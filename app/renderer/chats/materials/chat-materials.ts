/*
 * Keeps the list of what was shared in one chat for one category and brings it up to date when the
 * chat changes. Both refresh() and loadMore() go through load(), which asks either the service or
 * this device, depending on the chat's protection. A refresh replaces the top of the list and
 * loadMore() adds to its end, with the cursor marking where to go on. Each change of category or
 * closing replaces the view object, and a request that finds another view than it began with
 * leaves the state alone.
 */
import type { ChatCryptoMode, ChatsClient } from '@nadri/api-client';
import { readAnswer } from '@nadri/api-client/reading';
import type { SharedContentCategory } from '@nadri/shared/chat/message-content';
import { createStore } from 'zustand/vanilla';
import type { SharedContentItem } from '../../content/local-content';
import { sharedPage } from '../../content/plain-messages';
import { userErrorMessage } from '../../core/user-error-message';
import type { ProtectedChats } from '../../e2ee/protected-chats';

const PAGE_LENGTH = 30;

export interface MaterialsServices {
  readonly chatsApi: Pick<ChatsClient, 'getSharedContent'>;
  readonly protectedChats: Pick<ProtectedChats, 'sharedLocal'>;
  cryptoMode(chatId: string): Promise<ChatCryptoMode>;
  /** Calls the listener when the chat may have new messages. Returns a function that unsubscribes it. */
  onChange(chatId: string, listener: () => void): () => void;
}

export interface MaterialsState {
  readonly category: SharedContentCategory;
  /** Newest first. */
  readonly items: readonly SharedContentItem[];
  /** Nothing of this category is known yet. */
  readonly loading: boolean;
  readonly loadingMore: boolean;
  readonly hasMore: boolean;
  readonly error: string | null;
}

interface Page {
  readonly items: readonly SharedContentItem[];
  readonly nextCursor?: string | null | undefined;
  readonly hasMore: boolean;
}

const EMPTY = { items: [], loading: true, loadingMore: false, hasMore: false, error: null };

/** What was shared in one chat, one kind at a time. */
export class ChatMaterials {
  readonly state = createStore<MaterialsState>(() => ({ ...EMPTY, category: 'photos' }));
  /**
   * Where the page after the last shown item begins; undefined at the start of a category or when
   * no further cursor was given.
   */
  private cursor: string | undefined;
  /** Changes with the category: results of earlier requests are dropped. */
  private view = {};
  /**
   * The view whose refresh is running, not a mere flag: a refresh for a new category may start
   * while one for the old is still waiting.
   */
  private refreshing: object | null = null;
  private isOutdated = false;

  constructor(
    private readonly chatId: string,
    private readonly services: MaterialsServices,
  ) {}

  /** Loads, and follows the chat until the returned function is called. */
  open(): () => void {
    void this.refresh();
    const unsubscribe = this.services.onChange(this.chatId, () => void this.refresh());
    return () => {
      unsubscribe();
      this.view = {};
      // A loadMore() that is still waiting will find another view and won't reset this itself;
      // left true, it would block each later call.
      this.state.setState({ loadingMore: false });
    };
  }

  show(category: SharedContentCategory): void {
    if (category === this.state.getState().category) return;
    this.view = {};
    this.cursor = undefined;
    this.state.setState({ ...EMPTY, category });
    void this.refresh();
  }

  /** Brings the newest up to date; what stands below stays, and so does the reader's place. */
  async refresh(): Promise<void> {
    const { view } = this;
    // Any number of changes during a load lead to just one more round, begun after it, since the
    // running request may have missed them.
    if (this.refreshing === view) {
      this.isOutdated = true;
      return;
    }
    this.refreshing = view;
    do {
      this.isOutdated = false;
      try {
        const page = await this.load();
        // Leaves refreshing at the old view, which no later one equals, so it holds up nothing.
        if (view !== this.view) return;
        this.replaceNewest(page);
      } catch (error) {
        if (view !== this.view) return;
        // The items are kept, and only the error is added.
        this.state.setState({ loading: false, error: userErrorMessage(error) });
      }
    } while (this.isOutdated);
    this.refreshing = null;
  }

  async loadMore(): Promise<void> {
    const { hasMore, loading, loadingMore } = this.state.getState();
    // Also keeps the first page from being loaded a second time as the next one, since until it
    // arrives there is no cursor.
    if (!hasMore || loading || loadingMore) return;
    const { view } = this;
    this.state.setState({ loadingMore: true, error: null });
    try {
      const { items, nextCursor, hasMore: isMoreLeft } = await this.load(this.cursor);
      if (view !== this.view) return;
      // Read after the wait, because a refresh may have changed the list meanwhile; items it
      // already holds are not added twice.
      const shown = this.state.getState().items;
      const known = new Set(shown.map(({ id }) => id));
      this.cursor = nextCursor ?? undefined;
      this.state.setState({
        items: [...shown, ...items.filter(({ id }) => !known.has(id))],
        hasMore: isMoreLeft,
      });
    } catch (error) {
      if (view === this.view) this.state.setState({ error: userErrorMessage(error) });
    } finally {
      if (view === this.view) this.state.setState({ loadingMore: false });
    }
  }

  private async load(cursor?: string): Promise<Page> {
    // Taken before the first wait, so the request is for the category its caller began with.
    const { category } = this.state.getState();
    const { chatsApi, protectedChats, cryptoMode } = this.services;
    // Every mode but legacy_plain is read on the device, whole and without pages; the service
    // isn't asked.
    if ((await cryptoMode(this.chatId)) !== 'legacy_plain') {
      return { items: await protectedChats.sharedLocal(this.chatId, category), hasMore: false };
    }
    const options = { limit: PAGE_LENGTH, ...(cursor && { cursor }) };
    return readAnswer(sharedPage, chatsApi.getSharedContent(this.chatId, category, options));
  }

  /**
   * Puts the newest page on top and keeps the older items already loaded. With 5, 4, 3, 2 shown
   * and a page of 6, 5, the result is 6, 5, 4, 3, 2.
   */
  private replaceNewest({ items, nextCursor, hasMore }: Page): void {
    const { items: shown, hasMore: hadMore } = this.state.getState();
    const ids = new Set(items.map(({ id }) => id));
    const oldest = items.at(-1)?.createdAt ?? '';
    // An item as new as the page's range but not in it is dropped: with 5, 4, 3 shown and a page
    // of 5, 3, the 4 goes. A page with nothing after it is the whole list, so nothing is kept
    // below it.
    const below = hasMore ? shown.filter(({ id, createdAt }) => !ids.has(id) && createdAt <= oldest) : [];
    // While older items stay below, the cursor must remain at their end; the page's own would load
    // them again.
    if (below.length === 0) this.cursor = nextCursor ?? undefined;
    this.state.setState({
      items: [...items, ...below],
      hasMore: below.length > 0 ? hadMore : hasMore,
      loading: false,
      error: null,
    });
  }
}

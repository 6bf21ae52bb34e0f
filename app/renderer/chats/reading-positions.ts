/*
 * Remembers in memory, per chat, the position reported last and copies it to the offline cache.
 * Starting merges the cached positions into memory; a move changes memory at once and schedules a
 * write. Ids of chats whose position has yet to reach the cache stay in a set, which a later save
 * goes through again.
 */
import type { Message } from '../content/message';
import type { AccountPart } from '../core/account-part';
import type { ReadingPlace } from '../messages/list/use-reading-position';
import type { ReadingPosition } from '../platform/browser/offline/offline-cache-codec';
import type { OfflineChats } from '../platform/browser/offline/offline-chats';

const SAVE_AFTER_MS = 250;

/** Where the user stopped reading in each protected chat: a browser's pages are closed and reloaded all the time. */
export class ReadingPositions implements AccountPart {
  private readonly positions = new Map<string, ReadingPosition>();
  private readonly unsaved = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private loaded = Promise.resolve();

  constructor(
    private readonly userId: string,
    private readonly offline: Pick<OfflineChats, 'offlineCacheOperation' | 'offlineAccountUserId'>,
  ) {}

  start(): () => void {
    // A cache that can't be read still resolves this promise, so lists that wait for it open
    // anyway.
    this.loaded = this.offline.offlineCacheOperation(this.userId).then(
      ({ cache }) => {
        for (const [chatId, { position }] of Object.entries(cache.entries)) {
          // A position reported while the cache was being read is newer than the stored one and
          // wins.
          if (position && !this.positions.has(chatId)) this.positions.set(chatId, position);
        }
      },
      // The chats open at their end.
      () => {},
    );
    window.addEventListener('pagehide', this.save);
    return () => {
      window.removeEventListener('pagehide', this.save);
      this.save();
    };
  }

  /** For a list of the chat's messages that opens now. */
  placeIn(chatId: string, messages: () => readonly Message[]): ReadingPlace {
    // Asks for the messages at each call, because the list may have changed since it opened.
    const isListed = ({ messageId }: ReadingPosition) => messages().some(({ id }) => id === messageId);
    return {
      loaded: this.loaded,
      start: () => {
        const position = this.positions.get(chatId);
        return position && isListed(position) ? position : null;
      },
      moved: (position) => {
        if (!isListed(position)) return;
        this.positions.set(chatId, position);
        this.unsaved.add(chatId);
        // One timer serves all chats: the write comes 250 ms after the last move in any of them.
        clearTimeout(this.timer);
        this.timer = setTimeout(this.save, SAVE_AFTER_MS);
      },
    };
  }

  /** Those of chats that aren't kept for reading offline yet have to wait. */
  readonly save = (): void => {
    clearTimeout(this.timer);
    const { offline, userId } = this;
    // The ids stay unsaved, so a save after the account has been opened offline still writes them.
    if (offline.offlineAccountUserId() !== userId) return;
    for (const chatId of this.unsaved) {
      const position = this.positions.get(chatId);
      offline.offlineCacheOperation(userId, 'position', { chatId, position }).then(
        ({ cache }) => {
          // Compared as objects: if the user has moved on during the write, the map holds another
          // position and the chat stays unsaved.
          const isLatest = position === this.positions.get(chatId);
          if (isLatest && cache.entries[chatId]) this.unsaved.delete(chatId);
        },
        () => {},
      );
    }
  };
}

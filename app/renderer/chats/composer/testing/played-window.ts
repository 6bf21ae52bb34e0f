/*
 * Runs the real `Writing` against a `PlayedService`, with everything around it played in memory.
 * `PlayedWindow` stands for one running application: its constructor wraps the service and the
 * store so that calls can fail with the line or hang after `kill`, then starts writing and opens a
 * composer for each chat it knows. `PlayedDisk` outlives the window, so giving the disk that
 * `kill` returns to a new window plays a restart. Windows that share a disk and the locks of one
 * `playLocks` call act as tabs of one browser.
 */
import type { ChatCryptoMode, ChatsClient, DraftState } from '@nadri/api-client';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AttachmentUploadRequest } from '../../../attachments/uploads/attachment-upload-queue';
import { accountRuntime } from '../../../e2ee/account-runtime';
import type { DraftRow, EncryptedDraft } from '../../../e2ee/groups/self-group';
import type { ProtectedChats } from '../../../e2ee/protected-chats';
import type { CryptoRuntime } from '../../../e2ee/transport-services';
import type { ShownMessages } from '../composer-services';
import { Writing, type WritingServices } from '../writing';
import type { PlayedService } from './played-service';
import { PlayedStore } from './played-store';

/**
 * Unless `modes` is given, `PLAIN` and `OTHER` are plain chats and `SAFE` is a protected one.
 */
export const PLAIN = '11111111-1111-4111-8111-111111111111';
export const OTHER = '22222222-2222-4222-8222-222222222222';
export const SAFE = '33333333-3333-4333-8333-333333333333';

/** What a device keeps while the application does not run. */
export class PlayedDisk {
  readonly store = new PlayedStore();
  /** The protected drafts that it has decrypted or written, by mutation. */
  readonly known = new Set<string>();
  private readonly texts = new Map<string, string>();

  get length(): number {
    return this.texts.size;
  }
  /**
   * Follows the order of insertion and gives null past the end, as `Storage.key` does.
   */
  key = (index: number) => [...this.texts.keys()][index] ?? null;
  getItem = (key: string) => this.texts.get(key) ?? null;
  setItem = (key: string, value: string) => void this.texts.set(key, value);
  removeItem = (key: string) => void this.texts.delete(key);
}

/** As the tabs of a browser share them. */
export function playLocks(): Pick<LockManager, 'request'> {
  // The work that now holds each lock, by name. An entry exists exactly as long as the lock is
  // taken.
  const held = new Map<string, Promise<unknown>>();
  // The options may be left out, as with `LockManager.request`. Then `options` and `step` are both
  // the callback, on which `ifAvailable` is undefined, so the call waits for its turn.
  const request = async (name: string, ...[options, step = options]: unknown[]) => {
    const run = step as (lock: object | null) => Promise<unknown>;
    if (held.has(name) && (options as LockOptions).ifAvailable) return run(null);
    // Has to look again after each wait: when two callers wake up for the same name, the first
    // takes the lock at once and the second must wait for that one too.
    while (held.has(name)) await held.get(name);
    // The entry is removed before `work` settles, so whoever awaits it finds the name free unless
    // another waiter was quicker.
    const work = run({}).finally(() => held.delete(name));
    held.set(name, work);
    return work;
  };
  return { request } as Pick<LockManager, 'request'>;
}

export const noMessages: ShownMessages = {
  find: () => undefined,
  change: () => () => {},
  inOrder: (_, step) => step(),
  followEdit: async () => {},
  watchCancellation: () => () => false,
  scrollToLatest: () => {},
  noteCancellation: () => {},
  readStored: async () => {},
  showSent: () => {},
  showActionError: () => {},
};

interface PlayedWindowOptions {
  disk?: PlayedDisk;
  modes?: Record<string, ChatCryptoMode>;
  protectedChats?: Partial<ProtectedChats>;
  messages?: ShownMessages;
  chatsApi?: Partial<ChatsClient>;
  userId?: string;
  /** The other person in direct chats, by chat. */
  partners?: Record<string, string>;
  /** Its requests fail without a connection. */
  line?: { readonly isOnline: boolean };
  /** Shared by the tabs of a browser. */
  locks?: Pick<LockManager, 'request'>;
  newestMessages?: WritingServices['newestMessages'];
  uploads?: WritingServices['uploads'];
  /** The names of channels, by chat. */
  channels?: Record<string, string>;
}

/** The writing side of one running application. */
export class PlayedWindow {
  readonly disk: PlayedDisk;
  readonly writing: Writing;
  readonly typed: string[] = [];
  readonly uploads: AttachmentUploadRequest[] = [];
  readonly modes: {
    state: StoreApi<{ chatCryptoModes: Record<string, ChatCryptoMode> }>;
    cryptoMode(chatId: string): Promise<ChatCryptoMode>;
  };
  isTyping = true;
  private lastChange: Promise<unknown> = Promise.resolve();
  private readonly listeners = new Map<string, (payload?: unknown) => void>();
  private isAlive = true;
  private close = () => {};
  private readonly closed = new Promise<void>((resolve) => {
    this.close = resolve;
  });
  private readonly signedOut = new AbortController();
  readonly stop: () => void;

  constructor(service: PlayedService, options: PlayedWindowOptions = {}) {
    const { disk = new PlayedDisk(), userId = service.userId } = options;
    this.disk = disk;
    // Given modes replace these three altogether and are not merged with them. A chat that they
    // don't name counts as plain in `cryptoMode`.
    const chatCryptoModes = options.modes ?? {
      [PLAIN]: 'legacy_plain',
      [OTHER]: 'legacy_plain',
      [SAFE]: 'e2ee_required',
    };
    const state = createStore<{ chatCryptoModes: Record<string, ChatCryptoMode> }>(() => ({
      chatCryptoModes,
    }));
    this.modes = {
      state,
      cryptoMode: async (chatId) => state.getState().chatCryptoModes[chatId] ?? 'legacy_plain',
    };
    // Plays a process that has ended: a call made after `kill` never starts, and a result that
    // arrives after it is never handed over. What the call has already changed in the service or
    // the store stays changed.
    const whileAlive =
      <Args extends unknown[], T>(call: (...args: Args) => Promise<T>) =>
      async (...args: Args): Promise<T> => {
        if (!this.isAlive) return new Promise(() => {});
        const result = await call(...args);
        return this.isAlive ? result : new Promise(() => {});
      };
    const { locks } = options;
    /** A closed page holds no lock. */
    const request = (name: string, ...[given, step = given]: unknown[]) =>
      locks!.request(name, step === given ? {} : (given as LockOptions), (lock) =>
        Promise.race([(step as LockGrantedCallback<unknown>)(lock), this.closed]),
      );
    const travel = () => {
      if (options.line?.isOnline === false) throw new TypeError('Failed to fetch');
    };
    /** What is under way when the line is cut is lost, be it a request or its answer. */
    const overLine = <Args extends unknown[], T>(call: (...args: Args) => Promise<T>) =>
      whileAlive(async (...args: Args): Promise<T> => {
        // Checked on both sides of the call. If the line is cut while `saveDraft` is under way,
        // the draft is stored although the caller sees a failed request.
        travel();
        const answer = await call(...args);
        travel();
        return answer;
      });
    const client = {
      getDraft: overLine(service.getDraft),
      saveDraft: overLine(service.saveDraft),
      sendMessage: overLine(service.sendMessage),
    };
    const encrypted = (chatId: string, draft: DraftState): DraftRow => {
      // A draft that was put into the service without a group counts as written for the first one,
      // the group with which `PlayedService` begins. The row carries the group but no text, so
      // `read` has to hand over the value separately.
      const selfGroupId = service.groups.get(draft.mutationId) ?? 'first group';
      return { ...draft, chatId, value: draft.value ? ({ selfGroupId } as EncryptedDraft) : null };
    };
    const inOrder: ShownMessages['inOrder'] = (_, step) => {
      // One queue for the whole window, whatever the chat. `step` is passed for both outcomes, so
      // a failed change doesn't block those after it.
      const run = this.lastChange.then(step, step);
      this.lastChange = run;
      return run;
    };
    this.writing = new Writing({
      userId,
      runtime: accountRuntime(
        { invokeCrypto: whileAlive(disk.store.invokeCrypto), getToken: () => null } as CryptoRuntime,
        { accessToken: null, closed: this.signedOut.signal },
      ),
      storage: disk,
      modes: this.modes,
      realtime: {
        on: (event, listener) => {
          const earlier = this.listeners.get(event);
          // Several listeners for one event are chained, earliest first. `off` does nothing, so
          // they can still be called after `stop`.
          this.listeners.set(event, (payload) => {
            earlier?.(payload);
            (listener as (payload?: unknown) => void)(payload);
          });
        },
        off: () => {},
        typingStart: (chatId) => void this.typed.push(`start ${chatId}`),
        typingStop: (chatId) => void this.typed.push(`stop ${chatId}`),
      },
      chatsApi: { ...client, ...options.chatsApi } as ChatsClient,
      protectedChats: {
        send: whileAlive(async (...[chatId, text, details]: Parameters<ProtectedChats['send']>) => {
          // The caller must supply `messageId`. No draft version is passed on, so the service
          // doesn't end the draft with this message.
          const id = details!.messageId!;
          await client.sendMessage(chatId, text, { clientMessageId: id });
          return id;
        }),
        sendAttachments: async (chatId, text, _, { messageId = '', draftVersion } = {}) => {
          // The version may still be on its way as a promise. Once known, it lets the service end
          // the draft if that hasn't changed since. The prefix below also gets files without a
          // text past the service's check for empty messages.
          const version = await draftVersion;
          const options = { clientMessageId: messageId, ...(version && { draftVersion: version }) };
          await client.sendMessage(chatId, `files: ${text}`, options);
          return messageId;
        },
        // Asks the service's list directly, so it answers without a connection too. A call without
        // an id matches no message and gives 'empty'.
        cancelPending: async (_, id) =>
          service.messages.some(({ clientMessageId }) => clientMessageId === id) ? 'accepted' : 'empty',
        localHistory: async () => [],
        ...options.protectedChats,
      } as ProtectedChats,
      selfGroup: () => ({
        read: async (chatId) => {
          const draft = await client.getDraft(chatId);
          const state = encrypted(chatId, draft);
          // A draft can be read if this disk has seen its mutation before or if it belongs to the
          // current group. After a restore has changed `groupId`, another device's older draft
          // therefore still has its row here, but its value is null until it is encrypted again.
          const isReadable = disk.known.has(draft.mutationId) || state.value?.selfGroupId === service.groupId;
          if (isReadable) disk.known.add(draft.mutationId);
          return { state, value: isReadable ? draft.value : null };
        },
        write: async (chatId, baseRevision, mutationId, value) => {
          // Noted before the request goes out, so that a draft whose answer is lost is still
          // recognised as this device's own when it is read later.
          service.groups.set(mutationId, service.groupId);
          disk.known.add(mutationId);
          const { accepted, state } = await client.saveDraft(chatId, { baseRevision, mutationId, value });
          return { accepted, state: encrypted(chatId, state) };
        },
      }),
      uploads: options.uploads ?? {
        // Uploads are just collected, and the new length serves as the id: '1' for the first, '2'
        // for the second.
        enqueue: (upload) => String(this.uploads.push(upload)),
        acknowledge: () => {},
      },
      refreshChat: () => {},
      uploadPart: async () => '',
      ...(locks && { locks: { request } as typeof locks }),
      // `inOrder` comes last so that the window's own queue also replaces the one in messages that
      // were passed in.
      messages: () => ({ ...(options.messages ?? noMessages), inOrder }),
      newestMessages: async (chatId) => {
        if (options.newestMessages) return options.newestMessages(chatId);
        // These ids must have the form that `PlayedService.sendMessage` answers with, so that a
        // message found here matches the one that was sent.
        return service.messages.flatMap((message) =>
          message.chatId === chatId
            ? [{ id: `server-${message.clientMessageId}`, clientMessageId: message.clientMessageId }]
            : [],
        );
      },
      channelName: (chatId) => options.channels?.[chatId],
      partnerOf: (chatId) => options.partners?.[chatId],
      notePartner: () => {},
      isTyping: () => this.isTyping,
      signals: {
        // Read afresh at each call, but a change of `line` notifies nobody, and `onReturn` never
        // fires. Call `reconnect` to announce that the connection is back.
        isOnline: () => options.line?.isOnline ?? true,
        isHidden: () => false,
        onReturn: () => () => {},
      },
    });
    this.stop = this.writing.start();
    for (const chatId of Object.keys(chatCryptoModes)) this.composer(chatId);
  }

  /** The connection is back. */
  reconnect(): void {
    this.listeners.get('realtime:ready')?.();
  }

  /** The service tells that another device has changed the chat's draft. */
  hearOfDraft(chatId: string): void {
    this.listeners.get('draft:changed')?.({ chatId });
  }

  composer(chatId: string) {
    return this.writing.composers.composer({ chatId });
  }

  text(chatId: string): string {
    return this.composer(chatId).state.getState().text;
  }

  write(chatId: string, text: string): void {
    this.composer(chatId).change({ text });
  }

  async say(chatId: string, text: string): Promise<void> {
    this.write(chatId, text);
    await this.composer(chatId).submit();
  }

  /**
   * Unlike `kill`, this leaves `isAlive` set, so calls that are under way can still finish. The
   * signal is aborted first, then writing stops, and its stored state is forgotten last.
   */
  signOut(): Promise<void> {
    this.signedOut.abort();
    this.stop();
    return this.writing.forget();
  }

  /** Ends at once, with everything that is under way. */
  kill(): PlayedDisk {
    // Must come before `stop`, so that a wrapped call made while stopping no longer reaches the
    // service or the store.
    this.isAlive = false;
    this.close();
    this.stop();
    return this.disk;
  }
}

import type { Message } from '../../content/message';
import type { AccountPart } from '../../core/account-part';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import { SingleRuns } from '../../core/single-run';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { isRetryable } from '../composer/outbox/outbox-delivery-queue';
import { PageRecords, type PageRecordsServices } from '../page-records';

const TRY_AGAIN_MS = 60_000;
/** Whatever fails longer than this is told to the user. */
const GIVE_UP_MS = 24 * 3_600_000;

/** A message that is to be deleted or forwarded. */
export interface ChosenMessage {
  readonly id: string;
  /** Of one that is to be forwarded. */
  readonly copy?: MessageCopy;
}

/** What is needed to forward a message; its text only if the protected store doesn't have it. */
export interface MessageCopy extends Partial<Pick<Message, 'text' | 'contentFormat'>> {
  /** Its own, so that a repeated try makes no second one. */
  readonly id: string;
  readonly senderId: string;
  readonly senderName: string;
  readonly hasFiles: boolean;
}

/** Messages of one chat that are still to be deleted, or forwarded to another one. */
export interface BegunChange {
  readonly id: string;
  readonly pageId: string;
  readonly chatId: string;
  readonly targetChatId?: string | undefined;
  /** For whom alone the copies are, in a chat of two. */
  readonly partnerId?: string | undefined;
  readonly messages: readonly ChosenMessage[];
  /** When going on with it failed for the first time. */
  readonly failingSince?: number;
}

export type NewChange = Omit<BegunChange, 'id' | 'pageId'>;

/** What is left to do of a change. */
export interface Rest {
  /** The page that has begun it has ended, so nobody waits for it. */
  readonly isTakenOver: boolean;
  has(message: ChosenMessage): boolean;
  /** Nothing is left to do for these messages, also because it has failed for good. */
  done(...messages: readonly ChosenMessage[]): void;
  /** This page tries again by itself after the failure, so there is nothing to tell the user yet. */
  isRetried(error: unknown): boolean;
}

interface BegunChangesServices extends PageRecordsServices {
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'connected'>;
  readonly protectedChats: Pick<ProtectedChats, 'unsentMessages'>;
  /** Never fails. What isn't done afterwards is tried again. */
  goOn(change: BegunChange, rest: Rest): Promise<unknown>;
}

/**
 * Messages that the user has chosen to delete or to forward are done with one after another, which takes a while on a slow
 * line. The device keeps a record of what is left: if the page ends before, the next one goes on with it.
 */
export class BegunChanges implements AccountPart {
  private readonly stored: PageRecords<BegunChange>;
  /** What is left of each change that this page has begun or taken over, by id. */
  private readonly changes = new Map<string, BegunChange>();
  /** The ids of those that were begun by a page which has ended. */
  private readonly left = new Set<string>();
  /** The ids of those that have failed here, and that only the next page tries again. */
  private readonly forNextPage = new Set<string>();
  private readonly tries = new SingleRuns();

  constructor(private readonly services: BegunChangesServices) {
    this.stored = new PageRecords('changes', services);
  }

  start(): () => void {
    const { realtime } = this.services;
    const end = this.stored.hold();
    // At once: whoever then takes a copy back must not find it sent anew.
    const first = this.takeOver();
    const goOn = async () => {
      await first;
      await this.takeOver();
      for (const id of this.left) void this.tries.of(id, () => this.goOn(id)).run();
    };
    const unsubscribe = subscribeRealtime(realtime, { 'realtime:ready': () => void goOn() });
    // A connection may hold for days, and another tab end meanwhile.
    const timer = setInterval(() => {
      if (realtime.connected) void goOn();
    }, TRY_AGAIN_MS);
    return () => {
      unsubscribe();
      clearInterval(timer);
      end();
    };
  }

  private async takeOver(): Promise<void> {
    const taken = (change: BegunChange) => {
      this.changes.set(change.id, change);
      this.left.add(change.id);
    };
    // The next try takes them over.
    await this.stored.takeOver(taken, (change) => this.withoutHeld(change)).catch(() => {});
  }

  /** Copies that the protected store has go out by themselves, unless their user takes them back. */
  private async withoutHeld(change: BegunChange): Promise<BegunChange> {
    const { targetChatId, messages } = change;
    if (!targetChatId) return change;
    const held = await this.services.protectedChats.unsentMessages(targetChatId);
    return { ...change, messages: messages.filter(({ copy }) => !copy || !held.includes(copy.id)) };
  }

  signedOut(): void {
    this.stored.signedOut();
  }

  /** What has failed before gets another day. With `isForNextPage` this one does nothing more about it. */
  begin({ chatId, targetChatId, partnerId, messages }: NewChange, isForNextPage = false): Rest {
    const change = { id: crypto.randomUUID(), pageId: this.stored.pageId };
    if (isForNextPage) this.forNextPage.add(change.id);
    this.keep({ ...change, chatId, targetChatId, partnerId, messages });
    return this.restOf(change.id);
  }

  /** The id of the copy that is still to be forwarded there: whoever forwards the message again means the same one. */
  copyIdOf(chatId: string, targetChatId: string, messageId: string): string | undefined {
    return [...this.changes.values()]
      .filter((change) => change.chatId === chatId && change.targetChatId === targetChatId)
      .flatMap(({ messages }) => messages)
      .find(({ id }) => id === messageId)?.copy?.id;
  }

  /** Nothing more is deleted in the chat or forwarded to it, by this page or the next one. */
  takeBack(chatId: string): void {
    for (const change of this.goingTo(chatId)) this.keep({ ...change, messages: [] });
  }

  /** Whether this page still deletes something in the chat, or forwards something to it. */
  isChanging(chatId: string): boolean {
    return this.goingTo(chatId).some(({ id }) => !this.forNextPage.has(id));
  }

  private goingTo(chatId: string): readonly BegunChange[] {
    return [...this.changes.values()].filter((change) => (change.targetChatId ?? change.chatId) === chatId);
  }

  private restOf(id: string): Rest {
    const isTakenOver = this.left.has(id);
    return {
      isTakenOver,
      has: (message) => !!this.changes.get(id)?.messages.includes(message),
      done: (...messages) => {
        const change = this.changes.get(id);
        if (change)
          this.keep({ ...change, messages: change.messages.filter((one) => !messages.includes(one)) });
      },
      isRetried: (error) => {
        const { failingSince = Date.now() } = this.changes.get(id) ?? {};
        return isTakenOver && Date.now() - failingSince < GIVE_UP_MS && isRetryable(error, true);
      },
    };
  }

  private keep(change: BegunChange): void {
    const { id, messages } = change;
    const isOver = messages.length === 0;
    if (isOver) {
      this.changes.delete(id);
      this.left.delete(id);
      this.forNextPage.delete(id);
    } else this.changes.set(id, change);
    void this.stored.write(id, isOver ? null : change);
  }

  private async goOn(id: string): Promise<void> {
    const change = this.changes.get(id);
    // An earlier try was enough.
    if (!change) return;
    await this.services.goOn(change, this.restOf(id));
    const rest = this.changes.get(id);
    if (!rest) return;
    const { messages } = await this.withoutHeld(rest).catch(() => rest);
    if (this.changes.has(id)) this.keep({ failingSince: Date.now(), ...rest, messages });
  }
}

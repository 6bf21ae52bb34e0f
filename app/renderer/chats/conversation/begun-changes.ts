import type { Message } from '../../content/message';
import type { AccountPart } from '../../core/account-part';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { PageRecords, type PageRecordsServices } from '../page-records';

/** A message that is to be deleted or forwarded. */
export interface ChosenMessage {
  readonly id: string;
  readonly copy?: MessageCopy;
}

/** What is needed to forward a message; its text only if the service has it, too. */
interface MessageCopy extends Partial<Pick<Message, 'text' | 'contentFormat'>> {
  /** Its own, so that a repeated try makes no second one. */
  readonly id: string;
  readonly senderId: string;
  readonly senderName: string;
  readonly hasFiles: boolean;
}

/** Messages of one chat that are to be deleted, or forwarded to another one. */
export interface BegunChange {
  readonly id: string;
  readonly pageId: string;
  readonly chatId: string;
  readonly targetChatId?: string | undefined;
  readonly messages: readonly ChosenMessage[];
}

/** Notes which messages are left. */
export type Progress = (left: readonly ChosenMessage[]) => void;

interface BegunChangesServices extends PageRecordsServices {
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly protectedChats: Pick<ProtectedChats, 'unsentMessages'>;
  /** Fails if another try may help. */
  goOn(change: BegunChange, note: Progress): Promise<void>;
}

/**
 * Messages that the user has chosen to delete or to forward are done with one after another, which takes a while on a slow
 * line. The device keeps a record of what is left: if the page ends before, the next one goes on with it.
 */
export class BegunChanges implements AccountPart {
  private readonly stored: PageRecords<BegunChange>;
  /** Of pages that have ended. They wait for the next connection. */
  private left: readonly BegunChange[] = [];

  constructor(private readonly services: BegunChangesServices) {
    this.stored = new PageRecords('changes', services);
  }

  start(): () => void {
    const end = this.stored.hold();
    const takeOver = async () => {
      const taken = (change: BegunChange) => {
        this.left = [...this.left, change];
      };
      // The next connection tries again.
      await this.stored.takeOver(taken, (change) => this.withoutHeld(change)).catch(() => {});
    };
    // At once: whoever then takes a copy back must not find it sent anew.
    const first = takeOver();
    const goOn = async () => {
      await first;
      await takeOver();
      const { left } = this;
      this.left = [];
      for (const change of left) void this.goOn(change);
    };
    const unsubscribe = subscribeRealtime(this.services.realtime, { 'realtime:ready': () => void goOn() });
    return () => {
      unsubscribe();
      end();
    };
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

  begin(change: Pick<BegunChange, 'chatId' | 'targetChatId' | 'messages'>): Progress {
    const note = this.noteOf({ ...change, id: crypto.randomUUID(), pageId: this.stored.pageId });
    note(change.messages);
    return note;
  }

  private noteOf(change: BegunChange): Progress {
    return (messages) =>
      void this.stored.write(change.id, messages.length > 0 ? { ...change, messages } : null);
  }

  private async goOn(change: BegunChange): Promise<void> {
    let rest = change;
    const note = this.noteOf(change);
    try {
      await this.services.goOn(change, (messages) => {
        rest = { ...change, messages };
        note(messages);
      });
      note([]);
    } catch (error) {
      console.warn('[chats] what was begun before waits for the next connection', error);
      rest = await this.withoutHeld(rest).catch(() => rest);
      note(rest.messages);
      this.left = [...this.left, rest];
    }
  }
}

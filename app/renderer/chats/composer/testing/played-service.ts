import { ApiError, type DraftState, type DraftVersion, type SendMessageOptions } from '@nadri/api-client';
import type { DraftValue } from '../../../content/draft-value';

const EMPTY: DraftState<DraftValue> = { revision: 0, mutationId: '', value: null };

/** The service's side of one account's drafts and messages, for all of the account's devices. */
export class PlayedService {
  readonly userId = crypto.randomUUID();
  readonly messages: { chatId: string; text: string; clientMessageId: string }[] = [];
  private readonly drafts = new Map<string, DraftState<DraftValue>>();
  /** The group of the account's own devices. A restore begins a new one, which can't read what was written before. */
  groupId = 'first group';
  /** For which group a protected draft was written, by its mutation. */
  readonly groups = new Map<string, string>();
  isReachable = true;
  /** Requests succeed, but their responses are lost. */
  isDeaf = false;

  draft(chatId: string): DraftState<DraftValue> {
    return this.drafts.get(chatId) ?? EMPTY;
  }

  private async respond<T>(work: () => T): Promise<T> {
    await new Promise((resolve) => setTimeout(resolve, 5));
    if (!this.isReachable) throw new TypeError('Failed to fetch');
    const result = work();
    if (this.isDeaf) throw new TypeError('Failed to fetch');
    return structuredClone(result);
  }

  store(chatId: string, mutationId: string, value: DraftValue | null): DraftState<DraftValue> {
    const state = { revision: this.draft(chatId).revision + 1, mutationId, value };
    this.drafts.set(chatId, state);
    return state;
  }

  /** A device that knows the draft brings it into the group that a restore has begun. */
  encryptAgain(chatId: string, known: Set<string>): void {
    const { value, mutationId } = this.draft(chatId);
    if (!value || !known.has(mutationId) || this.groups.get(mutationId) === this.groupId) return;
    const id = crypto.randomUUID();
    this.groups.set(id, this.groupId);
    known.add(id);
    this.store(chatId, id, value);
  }

  getDraft = (chatId: string) => this.respond(() => this.draft(chatId));

  saveDraft = (
    chatId: string,
    change: { baseRevision: number; mutationId: string; value: DraftValue | null },
  ) =>
    this.respond(() => {
      const { baseRevision, mutationId, value } = change;
      const state = this.draft(chatId);
      if (state.mutationId === mutationId || (!value && !state.value)) return { accepted: true, state };
      if (state.revision !== baseRevision) return { accepted: false, state };
      return { accepted: true, state: this.store(chatId, mutationId, value) };
    });

  sendMessage = (chatId: string, text: string | null | undefined, options: SendMessageOptions = {}) =>
    this.respond(() => {
      if (!text?.trim()) throw new ApiError('Message must not be empty', 400);
      const { clientMessageId = '', draftVersion } = options;
      const isRepeat = this.messages.some((message) => message.clientMessageId === clientMessageId);
      if (!isRepeat) this.messages.push({ chatId, text, clientMessageId });
      this.endDraft(chatId, draftVersion);
      return { messageId: `server-${clientMessageId}` };
    });

  /** The message that was this draft is out. */
  endDraft(chatId: string, draftVersion: DraftVersion | undefined): void {
    const { revision, mutationId } = this.draft(chatId);
    if (draftVersion?.revision === revision && draftVersion.mutationId === mutationId) {
      this.store(chatId, crypto.randomUUID(), null);
    }
  }
}

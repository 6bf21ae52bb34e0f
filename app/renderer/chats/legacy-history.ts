import type { ApiClient } from '@nadri/api-client';
import type { AccountPart } from '../core/account-part';
import {
  isLegacyHistoryPurged,
  legacyDraftPrefix,
  legacyPurgeMarkerKey,
  runLegacyHistoryPurge,
} from './legacy-history-purge';

const PURGE_UNFINISHED_TEXT =
  'Старая переписка скрыта. Очистка локальных копий не завершена; Nadri повторит её.';

export interface LegacyHistoryServices {
  readonly userId: string;
  readonly clients: readonly Pick<ApiClient, 'setLegacyHistoryPurged'>[];
  readonly storage: Storage;
  /** Tells of changes that other windows make to the storage. */
  readonly events: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>;
  purgeLegacyResources(): Promise<unknown>;
  /** Called with a text when copies on this device remain, and with null once they are gone. */
  report(problem: string | null): void;
}

/**
 * Whether the service has removed the account's plain history. It never comes back, and whatever this device has of it
 * goes too. Other windows and later starts learn it from the storage.
 */
export class LegacyHistory implements AccountPart {
  private isPurged = false;
  private running: Promise<void> | null = null;
  private isClean = false;
  private readonly listeners = new Set<() => void>();

  constructor(private readonly services: LegacyHistoryServices) {}

  get purged(): boolean {
    return this.isPurged;
  }

  /** Calls the listener once, when the history is given up. Returns a function that unsubscribes it. */
  onPurged(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  start(): () => void {
    const { events, userId } = this.services;
    const stored = (event: Event) => {
      const { key, newValue } = event as StorageEvent;
      if (newValue && key?.startsWith(legacyDraftPrefix(userId))) this.isClean = false;
      else if (this.isPurged || key !== legacyPurgeMarkerKey(userId)) return;
      this.resume();
    };
    events.addEventListener('storage', stored);
    this.resume();
    return () => events.removeEventListener('storage', stored);
  }

  /** Goes on with a purge that is known on this device and whose cleaning has not ended. */
  resume(): void {
    if (isLegacyHistoryPurged(this.services.storage, this.services.userId)) void this.purge();
  }

  /** The service has removed the history. May be repeated: only what is left to do is done. */
  async purge(): Promise<void> {
    if (!this.isPurged) {
      this.isPurged = true;
      for (const client of this.services.clients) client.setLegacyHistoryPurged(true);
      for (const listener of [...this.listeners]) listener();
    }
    if (this.isClean) return;
    this.running ??= this.clean().finally(() => {
      this.running = null;
    });
    await this.running;
  }

  private async clean(): Promise<void> {
    const { storage, userId, purgeLegacyResources, report } = this.services;
    this.isClean = true;
    try {
      await runLegacyHistoryPurge(storage, userId, purgeLegacyResources);
      report(null);
    } catch (error) {
      this.isClean = false;
      console.warn('[chats] copies of the plain history remain', error);
      report(PURGE_UNFINISHED_TEXT);
    }
  }
}

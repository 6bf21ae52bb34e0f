import { ApiError, type PublicProfile } from '@nadri/api-client';
import { LimitedRequests } from '../content/limited-requests';

/** A person's name and picture, and when they were so. */
export interface KnownProfile {
  id: string;
  displayName: string;
  avatarUrl: string | null;
  /** Milliseconds since the epoch. */
  observedAt?: number;
}

const REFRESH_AFTER_MS = 30_000;
const RETRY_AFTER_MS = 10_000;
/** For people who have left and whom the service doesn't know: deleted accounts would be asked for without end. */
const MISSING_FOR_MS = 10 * 60_000;
const REQUESTS_AT_ONCE = 4;

interface Entry {
  profile?: KnownProfile;
  refreshAt: number;
  /** Counts what was learned elsewhere, so that an older response doesn't replace it. */
  revision: number;
  missingUntil?: number;
  inFlight?: Promise<KnownProfile | null>;
}

export interface PublicProfileClient {
  getPublicProfile(userId: string): Promise<Pick<PublicProfile, 'id' | 'displayName' | 'avatarUrl'>>;
}

/** The profiles of people who reacted in a chat, or have left it, for as long as an account is signed in. */
export class ReactionProfileCache {
  private readonly entries = new Map<string, Entry>();
  private readonly requests = new LimitedRequests(REQUESTS_AT_ONCE);

  constructor(private readonly client: PublicProfileClient) {}

  /** Offers what is known from elsewhere. */
  seed(profile: KnownProfile): void {
    const observedAt = profile.observedAt ?? Date.now();
    const entry = this.entryOf(profile.id);
    const known = entry.profile;
    const knownSince = known?.observedAt ?? 0;
    const isSame = known?.avatarUrl === profile.avatarUrl && known?.displayName === profile.displayName;
    if (known && (knownSince > observedAt || (knownSince === observedAt && isSame))) return;
    entry.profile = { ...profile, observedAt };
    entry.refreshAt = observedAt + REFRESH_AFTER_MS;
    entry.revision += 1;
  }

  /** Without a request. */
  known(userId: string): KnownProfile | undefined {
    return this.entries.get(userId)?.profile;
  }

  /** Never rejects: after a failure the profile known so far serves on. */
  read(userId: string): Promise<KnownProfile | null> {
    const entry = this.entryOf(userId);
    if (entry.inFlight) return entry.inFlight;
    if (Date.now() < entry.refreshAt) return Promise.resolve(entry.profile ?? null);
    entry.inFlight = this.fetch(userId, entry).finally(() => {
      entry.inFlight = undefined;
    });
    return entry.inFlight;
  }

  /** For people whose newest name matters less: a known one is not asked for again. */
  readOnce(userId: string): Promise<KnownProfile | null> {
    const { profile = null, missingUntil = 0 } = this.entryOf(userId);
    return profile || Date.now() < missingUntil ? Promise.resolve(profile) : this.read(userId);
  }

  private async fetch(userId: string, entry: Entry): Promise<KnownProfile | null> {
    const { revision } = entry;
    try {
      const answer = await this.requests.run(() => this.client.getPublicProfile(userId));
      const { id, displayName, avatarUrl } = answer;
      if (id !== userId) throw new Error('Reaction profile identity mismatch');
      if (revision === entry.revision) {
        const observedAt = Date.now();
        entry.profile = { id, displayName, avatarUrl, observedAt };
        entry.refreshAt = observedAt + REFRESH_AFTER_MS;
      }
    } catch (error) {
      const isMissing = error instanceof ApiError && error.status === 404;
      if (isMissing) entry.missingUntil = Date.now() + MISSING_FOR_MS;
      if (revision === entry.revision) entry.refreshAt = Date.now() + RETRY_AFTER_MS;
    }
    return entry.profile ?? null;
  }

  private entryOf(userId: string): Entry {
    let entry = this.entries.get(userId);
    if (!entry) {
      entry = { refreshAt: 0, revision: 0 };
      this.entries.set(userId, entry);
    }
    return entry;
  }
}

const cachesByClient = new WeakMap<PublicProfileClient, Map<string, ReactionProfileCache>>();

/** Each chat has its own, since a community may know people by other names. Clients belong to one account. */
export function reactionProfilesOf(client: PublicProfileClient, chatId: string): ReactionProfileCache {
  const caches = cachesByClient.get(client) ?? new Map<string, ReactionProfileCache>();
  cachesByClient.set(client, caches);
  const cache = caches.get(chatId) ?? new ReactionProfileCache(client);
  caches.set(chatId, cache);
  return cache;
}

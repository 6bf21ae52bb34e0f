import { ApiError, type PublicProfile } from '@nadri/api-client';
import { LimitedRequests } from './limited-requests';

export interface ProfileLinkClient {
  readonly baseUrl: string;
  getByUsername(username: string): Promise<PublicProfile>;
}

const REQUESTS_AT_ONCE = 4;
/** How long a failed profile counts as unavailable before a card asks again. */
const RETRY_AFTER_MS = 30_000;
/** People change their names and pictures while the application runs for weeks. */
const RENEW_AFTER_MS = 10 * 60_000;

/** The profile, or null when it is unavailable. */
export type LinkedProfile = PublicProfile | null;

/** The profiles that messages link to. Each is loaded once for all cards. */
export class LinkedProfiles {
  private readonly known = new Map<string, { profile: LinkedProfile; askAgainAt: number }>();
  private readonly pending = new Map<string, Promise<LinkedProfile>>();
  private readonly requests = new LimitedRequests(REQUESTS_AT_ONCE);

  constructor(private readonly client: Pick<ProfileLinkClient, 'getByUsername'>) {}

  /** What a card can show at once; undefined before the first response. */
  peek(username: string): LinkedProfile | undefined {
    return this.known.get(username.toLowerCase())?.profile;
  }

  load(username: string): Promise<LinkedProfile> {
    const key = username.toLowerCase();
    const known = this.known.get(key);
    if (known && Date.now() < known.askAgainAt) return Promise.resolve(known.profile);
    const pending = this.pending.get(key) ?? this.request(key);
    this.pending.set(key, pending);
    return pending;
  }

  private async request(key: string): Promise<LinkedProfile> {
    const next = await this.requests
      .run(() => this.client.getByUsername(key))
      .then(
        (profile) => ({ profile, askAgainAt: Date.now() + RENEW_AFTER_MS }),
        (error) => {
          // Without a connection the last one is better than none.
          const isGone = error instanceof ApiError && error.status === 404;
          const profile = isGone ? null : (this.peek(key) ?? null);
          return { profile, askAgainAt: Date.now() + RETRY_AFTER_MS };
        },
      );
    this.known.set(key, next);
    this.pending.delete(key);
    return next.profile;
  }
}

const profilesByClient = new WeakMap<ProfileLinkClient, LinkedProfiles>();

/** Clients belong to one account, and so do the profiles they have loaded. */
export function linkedProfilesOf(client: ProfileLinkClient): LinkedProfiles {
  const profiles = profilesByClient.get(client) ?? new LinkedProfiles(client);
  profilesByClient.set(client, profiles);
  return profiles;
}

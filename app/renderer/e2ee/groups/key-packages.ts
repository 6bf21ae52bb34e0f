import type { DeviceLink } from '../device-link';
import { runInOrder } from '../queues';

const DAY_SECONDS = 24 * 60 * 60;
/** The longest that the service allows: who is invited to a group without any left misses what is written meanwhile. */
const keyPackageLifetimeSeconds = 30 * DAY_SECONDS;

/** For many invitations at once. */
const FRESH_KEY_PACKAGES = 8;
/** Beyond that, there is only one more for each day. */
const MAX_KEY_PACKAGES = 40;
const REFS_PER_REQUEST = 1024;

/** Publishes keys by which others can add this device to groups. */
export class KeyPackages {
  constructor(private readonly link: DeviceLink) {}

  publishKeyPackage(ttlSeconds = keyPackageLifetimeSeconds): Promise<unknown> {
    return this.inOrder(() => this.publishKeyPackageUnlocked(ttlSeconds));
  }

  private inOrder<T>(step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.keyPackages, this.link.userId, () =>
      this.link.inOneTab('key-packages', step),
    );
  }

  /** Keeps enough of them on the service for groups that add this device while it is away; so many more are known to come. */
  async ensureKeyPackage(expected = 0): Promise<void> {
    const left = await this.inOrder(async () => {
      const { pending } = await this.link.store.pending_key_package();
      if (pending) await this.publishKeyPackageUnlocked();
      const { count, freshCount = count } = await this.link.signedRequest(
        'GET',
        '/crypto/key-packages/available',
      );
      const { refs, lastExpiry } = await this.link.store.key_package_refs();
      const newestAge = keyPackageLifetimeSeconds - (lastExpiry - Date.now() / 1000);
      const toCover = await this.keysToCover(refs, count);
      // One for each day since the last: several groups may invite somebody who is away for nearly a month.
      const daily = Math.min(Math.floor(newestAge / DAY_SECONDS), FRESH_KEY_PACKAGES);
      // Whoever is written to by many strangers needs more: without any left, they can't be answered until they return.
      const used = refs.length - count;
      const target = Math.max(FRESH_KEY_PACKAGES + expected, used > count ? 2 * used : 0);
      // Those of one busy day expire together: the daily ones are published even so.
      const missing = Math.max(Math.min(target + toCover - freshCount, MAX_KEY_PACKAGES - count), daily);
      if (expected) return missing;
      for (let published = 0; published < missing; published++) await this.publishKeyPackageUnlocked();
      return 0;
    });
    // One by one: whoever begins a chat meanwhile waits for no more than one.
    for (let published = 0; published < left; published++) await this.publishKeyPackage();
  }

  /**
   * A computer that was set back to an earlier state can't open what is made with the keys that it has published since. The
   * newest ones are given out first: so there are always fresh ones on top of all that were there when it noticed. Looked at
   * once after each start.
   */
  private async keysToCover(refs: readonly string[], count: number): Promise<number> {
    const { keysToCover } = this.link.coordination;
    const known = keysToCover.get(this.link.userId);
    if (known !== undefined) return known;
    const isForgotten = count > (await this.retained(refs)).length;
    const toCover = isForgotten ? count : 0;
    keysToCover.set(this.link.userId, toCover);
    return toCover;
  }

  private async retained(refs: readonly string[]): Promise<string[]> {
    const retainedRefs: string[] = [];
    for (let start = 0; start < refs.length; start += REFS_PER_REQUEST) {
      const slice = refs.slice(start, start + REFS_PER_REQUEST);
      const answer = await this.link.signedRequest('POST', '/crypto/key-packages/status', { refs: slice });
      retainedRefs.push(...answer['retainedRefs']);
    }
    return retainedRefs;
  }

  private async publishKeyPackageUnlocked(ttlSeconds = keyPackageLifetimeSeconds): Promise<unknown> {
    const { refs } = await this.link.store.key_package_refs();
    const retainedRefs = await this.retained(refs);
    const { pending } = await this.link.store.prepare_key_package({ ttlSeconds, retainedRefs });
    const answer = await this.link.signedRequest('POST', '/crypto/key-packages', pending);
    await this.link.store.ack_key_package({ id: pending.id });
    return answer;
  }

  /** While the device changes its credential, new packages would carry the old one. */
  async replenishKeyPackages(): Promise<void> {
    const { pending } = await this.link.store.credential_rotation();
    if (!pending) await this.ensureKeyPackage();
  }
}

/*
 * Keeps the id of a channel creation in storage, per user and community, until an answer arrives,
 * so that a repeated request carries the same id.
 */
import type { ChannelCreation } from '@nadri/api-client';
import { readStoredJson } from '../core/stored-json';

type Request = Omit<ChannelCreation, 'creationRequestId'>;

/** Repeats the creation of a text channel after a lost response without creating a second one. */
export class PendingChannelCreations {
  constructor(
    private readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
    private readonly userId: string,
  ) {}

  async run<Answer>(
    communityId: string,
    request: Request,
    send: (creation: ChannelCreation) => Promise<Answer>,
  ): Promise<Answer> {
    const key = `nadri-pending-channel-create:${this.userId}:${communityId}`;
    const { name, type, categoryId } = request;
    const stored = readStoredJson(this.storage, key) as (Request & { requestId?: unknown }) | null;
    const isSame = stored?.name === name && stored.type === type && stored.categoryId === categoryId;
    // The stored id is reused only for the same name, type and category; a changed request gets a
    // fresh id, which replaces the stored one.
    const requestId = isSame && typeof stored.requestId === 'string' ? stored.requestId : crypto.randomUUID();
    this.storage.setItem(key, JSON.stringify({ name, type, categoryId, requestId }));
    const response = await send({ ...request, creationRequestId: requestId });
    // Not reached when send rejects, so the entry stays for the next try.
    this.storage.removeItem(key);
    return response;
  }
}

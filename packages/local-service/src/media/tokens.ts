import { createHmac, timingSafeEqual } from 'node:crypto';
import { isPlainRecord } from '@nadri/shared/values';
import { type Clock, HOUR, SECOND } from '../core/time';
import type { MediaGrant, MediaSource } from './media-rooms';

/** Clients reconnect with the same token, so it has to outlive the longest session. */
const LIFETIME = 24 * HOUR;
const HEADER = encode({ alg: 'HS256', typ: 'JWT' });

export interface Admission extends Required<MediaGrant> {
  /** Grows from token to token. */
  issue: number;
}

/** Access tokens in the format of the media protocol. */
export class MediaTokens {
  #lastIssue = 0;
  /** The last token numbers that are no longer valid, by room or participant. */
  readonly #revoked = new Map<string, number>();

  constructor(
    private readonly secret: string,
    private readonly clock: Clock,
  ) {}

  /** Revokes the tokens issued so far for a room, or for one participant of it. */
  revoke(...place: [room: string, identity?: string]): void {
    for (const [key, issue] of this.#revoked) {
      if (issue < this.clock() - LIFETIME) this.#revoked.delete(key);
    }
    this.#revoked.set(JSON.stringify(place), this.#nextIssue());
  }

  isRevoked({ room, identity, issue }: Admission): boolean {
    const places = [[room], [room, identity]];
    return places.some((place) => issue <= (this.#revoked.get(JSON.stringify(place)) ?? 0));
  }

  sign({ room, identity, name, metadata = '', sources }: MediaGrant): string {
    const now = Math.floor(this.clock() / SECOND);
    const video = {
      roomJoin: true,
      room,
      canSubscribe: true,
      canPublish: sources.length > 0,
      canPublishData: true,
      canPublishSources: sources,
    };
    const claims = { iss: 'nadri', sub: identity, name, metadata, exp: now + LIFETIME / SECOND, video };
    const content = `${HEADER}.${encode({ ...claims, issue: this.#nextIssue() })}`;
    return `${content}.${this.#signature(content).toString('base64url')}`;
  }

  /** Returns the content of a valid token. */
  read(token: string): Admission | null {
    const end = token.lastIndexOf('.');
    const content = token.slice(0, end);
    const given = Buffer.from(token.slice(end + 1), 'base64url');
    const expected = this.#signature(content);
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
    const claims: unknown = JSON.parse(Buffer.from(content.split('.')[1] ?? '', 'base64url').toString());
    if (!isPlainRecord(claims) || Number(claims['exp']) * SECOND <= this.clock()) return null;
    const video = claims['video'] as { room: string; canPublishSources: MediaSource[] };
    return {
      room: video.room,
      identity: claims['sub'] as string,
      name: claims['name'] as string,
      metadata: claims['metadata'] as string,
      sources: video.canPublishSources,
      issue: claims['issue'] as number,
    };
  }

  /** Returns the current time, or slightly more, so that each number is above the earlier ones. */
  #nextIssue(): number {
    this.#lastIssue = Math.max(this.clock(), this.#lastIssue + 1);
    return this.#lastIssue;
  }

  #signature(content: string): Buffer {
    return createHmac('sha256', this.secret).update(content).digest();
  }
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}

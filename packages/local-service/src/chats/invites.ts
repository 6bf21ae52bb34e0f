import { notFound } from '../core/http-error';

/** What an invitation leads to, for people who only have its link. */
export interface InvitePreview {
  kind: 'group' | 'community';
  name: string;
  description: string | null;
  /** A public path of this service. */
  avatar: string | null;
  memberCount: number;
  targetChannel?: { name: string };
}

/** One kind of invitation. Groups and communities share the same addresses. */
export interface InviteSource {
  /** Null when the token belongs to another source; throws when the invitation has expired. */
  preview(token: string): InvitePreview | null;
  isJoined(token: string, userId: string): boolean;
  accept(token: string, userId: string): Record<string, unknown>;
}

export class Invites {
  readonly #sources: InviteSource[] = [];

  add(source: InviteSource): void {
    this.#sources.push(source);
  }

  find(token: string): { source: InviteSource; preview: InvitePreview } {
    for (const source of this.#sources) {
      const preview = source.preview(token);
      if (preview) return { source, preview };
    }
    throw notFound('Invite not found');
  }
}

import type { MultipartFile } from '@fastify/multipart';
import type { FastifyRequest } from 'fastify';
import type { Database } from '../core/database';
import { badRequest, notFound } from '../core/http-error';
import type { ObjectStore } from '../core/object-store';

export const avatarsSchema = [
  'CREATE TABLE avatars (name TEXT PRIMARY KEY, contentType TEXT NOT NULL, size INTEGER NOT NULL) WITHOUT ROWID',
];

const AVATAR_LIMIT = 15_000_000;

const SIGNATURES: [type: string, bytes: RegExp][] = [
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/png', /^\x89PNG\r\n\x1a\n/],
  ['image/webp', /^RIFF[\s\S]{4}WEBP/],
  ['image/gif', /^GIF8[79]a/],
];

/** Determined by the content, since file names and declared types may be wrong. */
export function pictureType(bytes: Uint8Array): string | undefined {
  const start = Buffer.from(bytes.subarray(0, 16)).toString('latin1');
  return SIGNATURES.find(([, signature]) => signature.test(start))?.[0];
}

/** Pictures of users, groups and communities. They are public under names that can't be guessed. */
export class Avatars {
  constructor(
    private readonly database: Database,
    readonly objects: ObjectStore,
  ) {}

  /** Stores the picture of a form's single field "file". It is removed again if `use` refuses it. */
  async receive<T>(request: FastifyRequest, use: (name: string) => T): Promise<T> {
    let file: MultipartFile | undefined;
    try {
      file = await request.file({ limits: { fileSize: AVATAR_LIMIT } });
    } catch {
      throw badRequest('Avatar file is required');
    }
    if (!file) throw badRequest('Avatar file is required');
    const bytes = await file.toBuffer();
    if (bytes.length === 0 || file.file.truncated) throw badRequest('Avatar file is empty or exceeds 15 MB');
    const name = await this.store(bytes);
    try {
      return use(name);
    } catch (error) {
      this.discard(name);
      throw error;
    }
  }

  async store(bytes: Uint8Array): Promise<string> {
    const contentType = pictureType(bytes);
    if (!contentType) throw badRequest('Avatar must be a genuine JPEG, PNG, WebP or GIF image');
    const { name, size } = await this.objects.write(bytes);
    this.database.run(
      'INSERT INTO avatars (name, contentType, size) VALUES (?, ?, ?)',
      name,
      contentType,
      size,
    );
    return name;
  }

  find(name: string): { name: string; contentType: string; size: number } {
    const avatar = this.database.get<{ name: string; contentType: string; size: number }>(
      'SELECT name, contentType, size FROM avatars WHERE name = ?',
      name,
    );
    if (!avatar) throw notFound('Avatar not found');
    return avatar;
  }

  /** Deletes the picture after the surrounding transaction is committed. */
  discard(name: string | null): void {
    if (!name) return;
    this.database.run('DELETE FROM avatars WHERE name = ?', name);
    this.database.afterCommit(() => void this.objects.remove(name));
  }
}

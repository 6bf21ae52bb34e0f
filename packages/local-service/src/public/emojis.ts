import { createHash } from 'node:crypto';
import { createRequire } from 'node:module';
import { buildEmojiCatalog, type EmojiData } from '@nadri/shared/emoji-catalog';

export function loadEmojiCatalog() {
  // The data is large and plain JSON, so it is read when the service starts instead of being bundled.
  const load = createRequire(import.meta.url) as (name: string) => EmojiData[];
  const emojis = buildEmojiCatalog(
    load('emojibase-data/en/compact.json'),
    load('emojibase-data/ru/compact.json'),
  );
  const etag = `"${createHash('sha256').update(JSON.stringify(emojis)).digest('base64url')}"`;
  return { emojis, etag };
}

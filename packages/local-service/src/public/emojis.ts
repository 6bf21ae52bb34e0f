import { createHash } from 'node:crypto';
import { createRequire } from 'node:module';

interface EmojiData {
  hexcode: string;
  unicode: string;
  label: string;
  order?: number;
  group?: number;
}

/** Skin tones and hair stand in the data as emojis of their own. */
const COMPONENTS = 2;

/** Every emoji with its names, in the order of keyboards. */
export function loadEmojiCatalog() {
  // The data is large and plain JSON, so it is read when the service starts instead of being bundled.
  const load = createRequire(import.meta.url) as (name: string) => EmojiData[];
  const russian = new Map(
    load('emojibase-data/ru/compact.json').map((emoji) => [emoji.hexcode, emoji.label]),
  );
  const emojis = load('emojibase-data/en/compact.json')
    .filter(({ group, order }) => group !== undefined && group !== COMPONENTS && order !== undefined)
    .sort((first, second) => (first.order ?? 0) - (second.order ?? 0))
    .map(({ hexcode, unicode, label, order }) => ({
      emoji: unicode,
      nameEn: label,
      nameRu: russian.get(hexcode) ?? label,
      sortOrder: order,
    }));
  const etag = `"${createHash('sha256').update(JSON.stringify(emojis)).digest('base64url')}"`;
  return { emojis, etag };
}

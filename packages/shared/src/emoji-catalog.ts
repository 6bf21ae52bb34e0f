/** An emoji in the data of one language. */
export interface EmojiData {
  hexcode: string;
  unicode: string;
  label: string;
  order?: number;
  group?: number;
}

/** In the data, skin tones and hair styles are emojis of their own. */
const COMPONENTS = 2;

/** All emojis with their names, in keyboard order. */
export function buildEmojiCatalog(english: readonly EmojiData[], russian: readonly EmojiData[]) {
  const russianLabels = new Map(russian.map(({ hexcode, label }) => [hexcode, label]));
  return english
    .filter(({ group, order }) => group !== undefined && group !== COMPONENTS && order !== undefined)
    .sort((first, second) => (first.order ?? 0) - (second.order ?? 0))
    .map(({ hexcode, unicode, label, order = 0 }) => ({
      emoji: unicode,
      nameEn: label,
      nameRu: russianLabels.get(hexcode) ?? label,
      sortOrder: order,
    }));
}

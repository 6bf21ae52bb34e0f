/** An emoji as the data of one language tells it. */
export interface EmojiData {
  hexcode: string;
  unicode: string;
  label: string;
  order?: number;
  group?: number;
}

/** Skin tones and hair stand in the data as emojis of their own. */
const COMPONENTS = 2;

/** Every emoji with its names, in the order of keyboards. */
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

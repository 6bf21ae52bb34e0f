import { ownEntry } from '@nadri/shared/values';

export interface EmojiIcon {
  /** The content of the SVG element. */
  body: string;
  width?: number;
  height?: number;
}

export interface EmojiIconSet {
  /** Names of icons by icon key. */
  chars: Record<string, string>;
  icons: Record<string, EmojiIcon>;
  width: number;
  height: number;
}

const DEFAULT_SIZE = 32;

let loading: Promise<EmojiIconSet> | undefined;
let loaded: EmojiIconSet | undefined;

export function loadedEmojiIconSet(): EmojiIconSet | undefined {
  return loaded;
}

/** Loads the pictures once; after a failure the font draws every emoji until the page is reloaded. */
export function loadEmojiIconSet(): Promise<EmojiIconSet> {
  loading ??= Promise.all([import('virtual:emoji-characters'), import('virtual:emoji-pictures')]).then(
    ([{ default: chars }, { default: pictures }]) => {
      const { icons, width = DEFAULT_SIZE, height = DEFAULT_SIZE } = pictures;
      loaded = { chars, icons, width, height };
      return loaded;
    },
  );
  return loading;
}

export function emojiIconKey(emoji: string): string {
  return Array.from(emoji, (character) => character.codePointAt(0)!.toString(16))
    .filter((point) => point !== 'fe0f')
    .join('-');
}

export function emojiIconFor(set: EmojiIconSet, emoji: string): EmojiIcon | undefined {
  return ownEntry(set.icons, ownEntry(set.chars, emojiIconKey(emoji)) ?? '');
}

const addresses = new WeakMap<EmojiIcon, string>();

/** The picture as a data URL, so that ids inside it can't clash with those of other pictures. */
export function emojiPictureUrl(set: EmojiIconSet, emoji: string): string | undefined {
  const icon = emojiIconFor(set, emoji);
  if (!icon) return undefined;
  let address = addresses.get(icon);
  if (!address) {
    const { body, width = set.width, height = set.height } = icon;
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`;
    address = `data:image/svg+xml,${encodeURIComponent(picture)}`;
    addresses.set(icon, address);
  }
  return address;
}

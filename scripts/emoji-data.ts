import { createRequire } from 'node:module';
import type { Plugin } from 'vite';
import { buildEmojiCatalog, type EmojiData } from '../packages/shared/src/emoji-catalog.ts';

interface PictureSet {
  icons: Record<string, { body: string }>;
  width?: number;
  height?: number;
}

const load = createRequire(import.meta.url) as <Data>(name: string) => Data;

/** The code points without leading zeros and without the sign that only asks for a picture. */
function keyOf(codePoints: string): string {
  return codePoints
    .split('-')
    .map((point) => point.toLowerCase().replace(/^0+/, ''))
    .filter((point) => point !== 'fe0f')
    .join('-');
}

const ATTRIBUTION = `The emoji pictures are Twemoji, (c) Twitter, Inc and other contributors,
https://github.com/jdecked/twemoji, licensed under CC-BY 4.0,
https://creativecommons.org/licenses/by/4.0/
`;

/** What the pages know of emoji, cut to the catalogue: the whole set of pictures is 10 MB. */
function buildModules(): Record<string, unknown> {
  const english = load<EmojiData[]>('emojibase-data/en/compact.json');
  const catalog = buildEmojiCatalog(english, load('emojibase-data/ru/compact.json'));
  const offered = new Set(english.map(({ hexcode }) => keyOf(hexcode)));

  const { icons, width, height } = load<PictureSet>('@iconify-json/twemoji/icons.json');
  const names = Object.entries(load<Record<string, string>>('@iconify-json/twemoji/chars.json'))
    .map(([codePoints, name]) => [keyOf(codePoints), name] as const)
    .filter(([key, name]) => offered.has(key) && icons[name]);
  const { version } = load<{ version: string }>('@iconify-json/twemoji/package.json');
  return {
    'virtual:emoji-catalog': catalog,
    'virtual:emoji-characters': Object.fromEntries(names),
    'virtual:emoji-pictures': {
      icons: Object.fromEntries(names.map(([, name]) => [name, icons[name]])),
      width,
      height,
    },
    'virtual:emoji-version': `twemoji@${version}`,
    'virtual:emoji-attribution': ATTRIBUTION,
  };
}

/** Gives the pages their emoji as modules, made again by every build. */
export function emojiData(): Plugin {
  let modules: Record<string, unknown> | undefined;
  return {
    name: 'emoji-data',
    resolveId: (id) => (id.startsWith('virtual:emoji-') ? `\0${id}` : undefined),
    load(id) {
      if (!id.startsWith('\0virtual:emoji-')) return undefined;
      modules ??= buildModules();
      // Browsers read a long text much faster than a long object.
      const json = JSON.stringify(JSON.stringify(modules[id.slice(1)]));
      return `export default JSON.parse(${json});`;
    },
    generateBundle() {
      this.emitFile({ type: 'asset', fileName: 'emoji-attribution.txt', source: ATTRIBUTION });
    },
  };
}

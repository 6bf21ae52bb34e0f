/** The vocabulary that distinguishes code in a message from prose. */
export type CodeFamily = 'html' | 'css' | 'javascript' | 'python' | 'sql' | 'bash' | 'json';

/** A markup block may use only these elements. */
export const markupTagNames: ReadonlySet<string> = new Set(
  (
    'a article aside b body br button code dd div dl dt em footer form h1 h2 h3 h4 h5 h6 head header hr html i ' +
    'img input label li link main meta nav ol option p pre script section select small span strong style table ' +
    'tbody td textarea th thead title tr ul video source'
  ).split(' '),
);

/** These open no element that would need closing. */
export const voidMarkupTagNames: ReadonlySet<string> = new Set('br hr img input link meta source'.split(' '));

/** The trimmed text before the "{" of a rule. */
export const cssSelectorRule =
  /^(?:[.#][\w-]|(?:body|html|header|div|span|a|button|p|main|section|:root)\b)[\w\t .#:>+~*,()[\]="'|-]*$/;

export const cssPropertyRule = new RegExp(
  `^(?:--[\\w-]+|(?:-webkit-)?user-select|z-index|(?:border|background|flex|padding|margin|font)(?:-[\\w-]+)?|${[
    'color|display|(?:min-|max-)?(?:height|width)|position|overflow(?:-[xy])?|box-shadow|content|opacity',
    'transform|transition|align-items|justify-content|gap|top|left|right|bottom',
  ].join('|')})$`,
  'i',
);

export function detectMarkupLanguage(line: string): 'html' | 'css' | undefined {
  if (/^<(?:!--|[a-z][\w-]*(?=[\s/>]|$))/i.test(line)) return 'html';
  if (line.startsWith('/*')) return 'css';
  const brace = line.indexOf('{');
  return brace >= 0 && cssSelectorRule.test(line.slice(0, brace).trim()) ? 'css' : undefined;
}

/** In this order: the first family with a fitting pattern wins. */
const FIRST_LINES: [CodeFamily, RegExp[]][] = [
  [
    'javascript',
    [
      /^(?:export\s+)?(?:const|let|var)\s+[\w$]+\s*(?::[^=]+)?=\s*\S/,
      /^(?:export\s+)?(?:async\s+)?function\s+\w+\s*\(/,
      /^(?:export\s+)?(?:interface|class|type)\s+\w+\s*[<{=]/,
      /^(?:console\.(?:log|error|warn)|JSON\.(?:parse|stringify))\s*\(/,
    ],
  ],
  [
    'python',
    [
      /^(?:async\s+)?def\s+\w+\s*\([^)]*\)\s*:/,
      /^(?:from\s+[\w.]+\s+)?import\s+[\w.]+(?:\s+as\s+\w+)?(?:\s*,\s*[\w.]+)*$/,
      /^(?:for\s+\w+\s+in\s.*|if\s.*|class\s+\w+\s*(?:\([^)]*\)\s*)?):$/,
      /^print\s*\(/,
    ],
  ],
  [
    'sql',
    [/^(?:SELECT\s+\S|(?:INSERT\s+INTO|DELETE\s+FROM|CREATE\s+TABLE)\s+["'`\w]|UPDATE\s+["'`\w.]+\s+SET\b)/i],
  ],
  [
    'bash',
    [
      /^#!(?:\/usr\/bin\/env\s+|\/bin\/)(?:sh|bash|zsh|dash)\b/,
      /^export\s+\w+=["'$\d/]/,
      /^(?:curl|wget|npm|pnpm|git|docker|node|python3?|echo|printf)\s+(?:-[\w-]|["'$./])/,
    ],
  ],
  ['json', [/^[{[]/]],
];

/** The family that a block opened by this trimmed line would belong to. */
export function detectLineLanguage(line: string): CodeFamily | undefined {
  return (
    detectMarkupLanguage(line) ??
    FIRST_LINES.find(([, patterns]) => patterns.some((pattern) => pattern.test(line)))?.[0]
  );
}

/** The language tag of the fence around a block; empty for none. */
export function codeFenceLanguage(code: string, family: CodeFamily): string {
  if (family !== 'javascript') return family;
  if (/\b(?:interface|type)\s+\w|\b(?:const|let)\s+\w+\s*:\s*\w/.test(code)) return 'typescript';
  return /\b(?:const|let|var|function|console|JSON)\b/.test(code) ? 'javascript' : '';
}

const graphemes = new Intl.Segmenter('ru');
const MAX_DESCRIPTION = 64;

const split = (text: string) => Array.from(graphemes.segment(text), ({ segment }) => segment);

const OPENING_MARKS = /^\p{P}+(?=.)/u;

/** The first letters of the first two words, also of those in quotation marks. */
export function communityInitials(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2);
  return words
    .map((word) => split(word.replace(OPENING_MARKS, ''))[0] ?? '')
    .join('')
    .toLocaleUpperCase('ru');
}

export function communityDescriptionLine(description: string | null | undefined): string {
  if (!description) return 'Каналы сообщества';
  const characters = split(description);
  return characters.length > MAX_DESCRIPTION
    ? `${characters.slice(0, MAX_DESCRIPTION).join('')}...`
    : description;
}

const asShown = (text: string) => text.replace(/\s+/g, ' ');

/** Whether somebody has typed the name as they see it: several blanks in a row look like one. */
export const isNameTyped = (typed: string, name: string): boolean => asShown(typed) === asShown(name);

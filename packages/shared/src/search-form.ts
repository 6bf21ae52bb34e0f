/** The form in which searches compare texts. Few people type "ё" or a non-breaking space when they look for it. */
export const searchForm = (text: string): string =>
  text.toLocaleLowerCase('ru').replaceAll('ё', 'е').replace(/\s/g, ' ');

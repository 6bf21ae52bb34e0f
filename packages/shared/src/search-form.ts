/** The form in which searches compare texts. Few people type "ё" when they look for it. */
export const searchForm = (text: string): string => text.toLocaleLowerCase('ru').replaceAll('ё', 'е');

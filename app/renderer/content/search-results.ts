/** The form in which texts are compared. */
export const searchKey = (text: string): string => text.trim().toLocaleLowerCase('ru');

export interface SearchStep {
  index: number;
  /** The result lies just behind those that are loaded. */
  loadMore: boolean;
}

/** Where "previous" or "next" leads from a result; nothing at either end. */
export function nextSearchResult(
  current: number,
  loaded: number,
  direction: 'previous' | 'next',
  hasMore: boolean,
): SearchStep | undefined {
  if (direction === 'previous') return current > 0 ? { index: current - 1, loadMore: false } : undefined;
  const index = Math.max(-1, current) + 1;
  if (index < loaded) return { index, loadMore: false };
  return index === loaded && hasMore ? { index, loadMore: true } : undefined;
}

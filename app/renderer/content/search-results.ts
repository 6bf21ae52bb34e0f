import { searchForm } from '@nadri/shared/search-form';

/** The form in which texts are compared. */
export const searchKey = (text: string): string => searchForm(text.trim());

export interface SearchStep {
  index: number;
  /** The result is the next one after the loaded ones. */
  loadMore: boolean;
}

/** The result that "previous" or "next" leads to; undefined at either end. */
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

import { searchForm } from '@nadri/shared/search-form';
import { plainPreview } from '../content/markdown/plain-preview';
import styles from './search-result-fragment.module.css';

/** The fragment with the first place that holds the query marked. */
export function SearchResultFragment({ fragment, query }: { fragment: string; query: string }) {
  const wanted = searchForm(query.trim());
  const placeIn = (text: string) => (wanted ? searchForm(text).indexOf(wanted) : -1);
  const plain = plainPreview(fragment);
  // The match may be in the markup, such as the address of a link.
  const shown = placeIn(plain) < 0 && placeIn(fragment) >= 0 ? fragment : plain;
  const start = placeIn(shown);
  if (start < 0) return shown;
  const end = start + wanted.length;
  return (
    <>
      {shown.slice(0, start)}
      <mark className={styles.match}>{shown.slice(start, end)}</mark>
      {shown.slice(end)}
    </>
  );
}

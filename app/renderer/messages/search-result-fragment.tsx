import styles from './search-result-fragment.module.css';

/** The fragment with the first place that holds the query marked. */
export function SearchResultFragment({ fragment, query }: { fragment: string; query: string }) {
  const wanted = query.trim().toLocaleLowerCase();
  const start = wanted ? fragment.toLocaleLowerCase().indexOf(wanted) : -1;
  if (start < 0) return fragment;
  const end = start + wanted.length;
  return (
    <>
      {fragment.slice(0, start)}
      <mark className={styles.match}>{fragment.slice(start, end)}</mark>
      {fragment.slice(end)}
    </>
  );
}

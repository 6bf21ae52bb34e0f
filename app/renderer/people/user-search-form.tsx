/*
 * Draws the user search as a form and leaves its state to the `search` object it is given: typing
 * goes to `setQuery`, submitting to `search`, and the results come back only as a number for
 * screen readers.
 */
import { Search } from 'lucide-react';
import type { Ref } from 'react';
import { Button } from '../ui/button';
import { Field } from '../ui/field';
import type { UserSearch } from './user-search';
import styles from './user-search-form.module.css';

export function UserSearchForm({ search, ref }: { search: UserSearch; ref?: Ref<HTMLInputElement> }) {
  // The output is there from the start, though empty, because screen readers announce text that
  // changes inside an existing status element.
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        search.search();
      }}
    >
      <Field
        ref={ref}
        label="Поиск пользователей"
        type="search"
        placeholder="имя пользователя, почта или телефон"
        leading={<Search size={18} aria-hidden="true" />}
        autoComplete="off"
        spellCheck={false}
        value={search.query}
        onChange={(event) => search.setQuery(event.target.value)}
      />
      <Button type="submit" busy={search.isSearching} disabled={!search.canSearch}>
        Найти
      </Button>
      <output className="visually-hidden">
        {search.found && !search.isSearching && `Найдено: ${search.found.length}`}
      </output>
    </form>
  );
}

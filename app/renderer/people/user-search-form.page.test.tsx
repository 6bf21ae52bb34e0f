/*
 * Renders the search form with made-up search states and checks that its status text gives the
 * number of results, and is empty before a search and during one.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { UserSearch } from './user-search';
import { UserSearchForm } from './user-search-form';

afterEach(cleanup);

test('what a search has found is told to those who do not see the list', () => {
  const search = (state: object) => <UserSearchForm search={{ query: 'Анна', ...state } as UserSearch} />;
  const { rerender } = render(search({ found: null }));
  // Rendering again keeps this element, so the same reference shows each new text.
  const status = screen.getByRole('status');
  expect(status.textContent).toBe('');
  rerender(search({ found: [] }));
  expect(status.textContent).toBe('Найдено: 0');
  rerender(search({ found: [], isSearching: true }));
  expect(status.textContent).toBe('');
  rerender(search({ found: [{ id: 'a' }, { id: 'b' }] }));
  expect(status.textContent).toBe('Найдено: 2');
});

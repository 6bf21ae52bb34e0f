/*
 * Hands a People's state and refresh to components; the null default makes usePeople throw where
 * no provider stands above.
 */
import { createContext, useContext } from 'react';
import type { People } from './people';

export const PeopleContext = createContext<Pick<People, 'state' | 'refresh'> | null>(null);

export function usePeople(): Pick<People, 'state' | 'refresh'> {
  const people = useContext(PeopleContext);
  if (!people) throw new Error('This element belongs inside the workspace');
  return people;
}

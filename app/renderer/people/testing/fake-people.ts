/*
 * Gives elements under test a people store without activity, and relationships with a real, empty
 * cache that a test can fill itself because `show` loads nothing.
 */
import { createStore } from 'zustand/vanilla';
import type { People, PeopleState } from '../people';
import { RelationshipCache } from '../relationship-cache';
import type { Relationships } from '../relationships';

/** Nobody is online or typing. */
export const fakePeople = (): Pick<People, 'state' | 'refresh'> => ({
  state: createStore<PeopleState>(() => ({ onlineUserIds: new Set(), typingUsers: {} })),
  refresh: async () => {},
});

/** Relationships that are never loaded. */
export const fakeRelationships = () =>
  ({ cache: new RelationshipCache(), show: () => () => {} }) as unknown as Relationships;

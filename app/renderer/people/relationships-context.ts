/*
 * Hands the workspace's `Relationships` to React elements and ties what they show to its cache. An
 * element that names a person registers them as shown, which also loads them, and renders again
 * when that person's entry or error in the store changes.
 */
import { createContext, useContext, useEffect } from 'react';
import { useStore } from 'zustand';
import type { Relationship } from './relationship-cache';
import type { Relationships } from './relationships';

export const RelationshipsContext = createContext<Relationships | null>(null);

export function useRelationships(): Relationships {
  const relationships = useContext(RelationshipsContext);
  if (!relationships) throw new Error('This element belongs inside the workspace');
  return relationships;
}

/** What is known about somebody on the screen; it follows the service. */
export function useRelationship(userId: string | undefined): {
  relationship: Relationship | undefined;
  error: string | undefined;
} {
  const relationships = useRelationships();
  const { state } = relationships.cache;
  // The function from `show` is the effect's cleanup, so the number of places drops on unmount or
  // with another id.
  useEffect(() => (userId ? relationships.show(userId) : undefined), [relationships, userId]);
  return {
    relationship: useStore(state, ({ entries }) => (userId ? entries[userId] : undefined)),
    error: useStore(state, ({ errors }) => (userId ? errors[userId] : undefined)),
  };
}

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
export function useRelationship(userId: string): {
  relationship: Relationship | undefined;
  error: string | undefined;
} {
  const relationships = useRelationships();
  const { state } = relationships.cache;
  useEffect(() => relationships.show(userId), [relationships, userId]);
  return {
    relationship: useStore(state, ({ entries }) => entries[userId]),
    error: useStore(state, ({ errors }) => errors[userId]),
  };
}

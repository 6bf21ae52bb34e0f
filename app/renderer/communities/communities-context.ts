/*
 * Hands one Communities object down the React tree and lets components subscribe to parts of its
 * zustand stores. A component renders again when its selector's result changes, so a selector
 * should return something stored and not build a new object.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { Communities, CommunitiesState } from './communities';
import type { Mutes } from './community-mutes';
import type { VoicePresenceState } from './voice-presence';

export const CommunitiesContext = createContext<Communities | null>(null);

export function useCommunities(): Communities {
  const communities = useContext(CommunitiesContext);
  if (!communities) throw new Error('This element belongs inside the workspace');
  return communities;
}

export function useCommunitiesState<Value>(selector: (state: CommunitiesState) => Value): Value {
  return useStore(useCommunities().state, selector);
}

export function useVoicePresence<Value>(selector: (state: VoicePresenceState) => Value): Value {
  return useStore(useCommunities().voice.state, selector);
}

/** Undefined until they are loaded. */
export function useMutes(communityId: string | undefined): Mutes | undefined {
  // The hook also runs without an id, since React needs the same hooks at each render.
  return useStore(useCommunities().mutes.state, (state) => (communityId ? state[communityId] : undefined));
}

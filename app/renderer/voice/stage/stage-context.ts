/*
 * Hands one Stage down the React tree and lets components subscribe to slices of its own store or
 * of its voice channel's store; outside a provider the hooks throw instead of returning null.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { VoiceChannelState } from '../voice-channel';
import type { Stage, StageState } from './stage';

export const StageContext = createContext<Stage | null>(null);

export function useStage(): Stage {
  const stage = useContext(StageContext);
  if (!stage) throw new Error('This element belongs inside the workspace');
  return stage;
}

export function useStageState<Value>(selector: (state: StageState) => Value): Value {
  return useStore(useStage().state, selector);
}

export function useVoiceState<Value>(selector: (state: VoiceChannelState) => Value): Value {
  return useStore(useStage().voice.state, selector);
}

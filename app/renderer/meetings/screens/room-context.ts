/*
 * Hands the meeting room to the components below its provider and lets them subscribe to selected
 * parts of the room's or a visit's state.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { MeetingRoom } from '../meeting-room';
import type { MeetingRoomState } from '../meeting-room-state';
import type { MeetingVisit, MeetingVisitState } from '../meeting-visit';

/**
 * Null outside a provider, which useMeetingRoom turns into an error.
 */
export const MeetingRoomContext = createContext<MeetingRoom | null>(null);

export function useMeetingRoom(): MeetingRoom {
  const room = useContext(MeetingRoomContext);
  if (!room) throw new Error('This element belongs inside a meeting');
  return room;
}

/**
 * Selectors should return primitives or objects held in the state, because a new result counts as
 * a change.
 */
export function useRoomState<Value>(selector: (state: MeetingRoomState) => Value): Value {
  return useStore(useMeetingRoom().state, selector);
}

export function useVisitState<Value>(
  visit: MeetingVisit,
  selector: (state: MeetingVisitState) => Value,
): Value {
  return useStore(visit.state, selector);
}

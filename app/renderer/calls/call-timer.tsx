/*
 * Shows how long a call has lasted, counted from startedAt in the controller's store and redrawn
 * once a second while that is set.
 */
import { useEffect, useReducer } from 'react';
import { useStore } from 'zustand';
import type { DirectCallController } from './direct-call-controller';

/**
 * There are no hours, so minutes run past 59: 3725 seconds give 62:05.
 */
export function formatCallTimer(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  return `${String(minutes).padStart(2, '0')}:${String(seconds % 60).padStart(2, '0')}`;
}

/** How long the two have been talking. */
export function CallTimer({ controller }: { controller: DirectCallController }) {
  const startedAt = useStore(controller.state, (state) => state.startedAt);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (startedAt === undefined) return;
    const timer = setInterval(redraw, 1000);
    return () => clearInterval(timer);
  }, [startedAt]);
  // A clock that was set back would give a negative time; it stays at zero.
  const seconds = startedAt === undefined ? 0 : Math.max(0, Math.floor((Date.now() - startedAt) / 1000));
  return formatCallTimer(seconds);
}

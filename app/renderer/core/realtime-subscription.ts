import type { RealtimeClient } from './realtime-client';
import type { RealtimeEventName, RealtimeListener } from './realtime-events';

type Listeners = { [Name in RealtimeEventName]?: RealtimeListener<Name> };

/** Listens to several events at once; returns a function that unsubscribes them all. */
export function subscribeRealtime(
  realtime: Pick<RealtimeClient, 'on' | 'off'>,
  listeners: Listeners,
): () => void {
  const entries = Object.entries(listeners) as [RealtimeEventName, RealtimeListener<RealtimeEventName>][];
  for (const [event, listener] of entries) realtime.on(event, listener);
  return () => {
    for (const [event, listener] of entries) realtime.off(event, listener);
  };
}

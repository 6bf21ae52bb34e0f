import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { AccountCalls } from './account-calls';
import { CallDialog } from './call-dialog';
import { isTalking } from './call-state';
import { FloatingCallPanel } from './floating-call-panel';
import { SessionTransitionDialog } from './session-transition-dialog';

/** The call's window, or the small panel in its place. */
export function CallSurfaces({ calls: { direct, sessions } }: { calls: AccountCalls }) {
  const status = useStore(direct.state, (state) => state.status);
  const callId = useStore(direct.state, (state) => state.callId);
  const [isMinimized, setMinimized] = useState(false);
  useEffect(
    () =>
      direct.state.subscribe((state, before) => {
        const isNewCall = before.callId !== undefined && state.callId !== before.callId;
        if (state.status === 'idle' || isNewCall) setMinimized(false);
      }),
    [direct],
  );
  const hasWindow = status !== 'idle' && !isMinimized;
  const hasPanel = isMinimized && (status === 'outgoing' || isTalking({ status }));
  return (
    <>
      <CallDialog
        controller={direct}
        sessions={sessions}
        open={hasWindow}
        onMinimize={() => setMinimized(true)}
      />
      {!hasWindow && <SessionTransitionDialog coordinator={sessions.coordinator} />}
      {hasPanel && (
        <FloatingCallPanel key={callId} controller={direct} onExpand={() => setMinimized(false)} />
      )}
    </>
  );
}

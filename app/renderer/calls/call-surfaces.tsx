import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { CallDialog } from './call-dialog';
import { isTalking } from './call-state';
import type { DirectCallController } from './direct-call-controller';
import { FloatingCallPanel } from './floating-call-panel';

export interface CallSurfacesProps {
  controller: DirectCallController;
  /** Nothing can be accepted while one session replaces another. */
  isSwitching: boolean;
  onAccept: () => void;
  /** What the user has to do before they can accept. */
  obstacle: string | null;
  /** A dialog that may stand over the call's window. */
  question: ReactNode;
}

/** The call's window, or the small panel in its place. */
export function CallSurfaces({ controller, question, ...answering }: CallSurfacesProps) {
  const status = useStore(controller.state, (state) => state.status);
  const callId = useStore(controller.state, (state) => state.callId);
  const [isMinimized, setMinimized] = useState(false);
  useEffect(
    () =>
      controller.state.subscribe((state, before) => {
        const isNewCall = before.callId !== undefined && state.callId !== before.callId;
        if (state.status === 'idle' || isNewCall) setMinimized(false);
      }),
    [controller],
  );
  const isRinging = status === 'incoming';
  // Nothing holds the user up any more, so the window asks again.
  if (isMinimized && isRinging && answering.obstacle === null) setMinimized(false);
  const hasWindow = status !== 'idle' && !isMinimized;
  const hasPanel = isMinimized && (isRinging || status === 'outgoing' || isTalking({ status }));
  return (
    <>
      <CallDialog
        {...answering}
        controller={controller}
        question={question}
        open={hasWindow}
        onMinimize={() => setMinimized(true)}
      />
      {!hasWindow && question}
      {hasPanel && (
        <FloatingCallPanel key={callId} controller={controller} onExpand={() => setMinimized(false)} />
      )}
    </>
  );
}

/*
 * Connects the stores of the call and of the live sessions with the call window and the call
 * buttons. The surfaces show the call together with the question before a switch, and the
 * availability goes to the buttons through a context. Both treat any coordinator phase but idle as
 * a switch under way.
 */
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { CanCallContext } from '../../calls/call-button';
import { CallSurfaces } from '../../calls/call-surfaces';
import type { DirectCallController } from '../../calls/direct-call-controller';
import { AreaBoundary } from '../../ui/area-boundary';
import { useNavigation } from '../window/navigation-context';
import { CLOSE_MEETING_TO_ACCEPT, type LiveSessions } from './live-sessions';
import { SessionTransitionDialog } from './session-transition-dialog';

interface LiveSessionSurfacesProps {
  call: DirectCallController;
  sessions: LiveSessions;
}

/** The call, and the question before one session replaces another. */
export function LiveSessionSurfaces({ call, sessions }: LiveSessionSurfacesProps) {
  const isSwitching = useStore(sessions.coordinator.state, ({ phase }) => phase !== 'idle');
  const { closeDialog } = useNavigation();
  // The store holds the function that leaves the meeting, so null means there is none.
  const isInMeeting = useStore(sessions.meeting, ({ leave }) => leave !== null);
  const callId = useStore(call.state, (state) => state.callId);
  return (
    <AreaBoundary place={callId}>
      <CallSurfaces
        controller={call}
        isSwitching={isSwitching}
        obstacle={isInMeeting ? CLOSE_MEETING_TO_ACCEPT : null}
        onAccept={() => {
          // Its window stays open after a meeting, and the call's window covers it.
          if (!isInMeeting) closeDialog('meeting');
          // Goes through the sessions and not straight to the controller, so that a voice channel
          // is left before the call is accepted.
          void sessions.acceptIncomingCall();
        }}
        question={<SessionTransitionDialog coordinator={sessions.coordinator} />}
      />
    </AreaBoundary>
  );
}

/** Tells the call buttons within whether another call can begin. */
export function CallAvailability({
  call,
  sessions,
  children,
}: LiveSessionSurfacesProps & { children: ReactNode }) {
  const isSwitching = useStore(sessions.coordinator.state, ({ phase }) => phase !== 'idle');
  // A call that only rings counts too, so the buttons are blocked before it is answered.
  const isInCall = useStore(call.state, ({ status }) => status !== 'idle');
  return <CanCallContext value={!isSwitching && !isInCall}>{children}</CanCallContext>;
}

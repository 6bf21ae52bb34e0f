/*
 * Connects the meeting dialog to the window: navigation says whether it is open and with which
 * link, and the live sessions say whether the user is already talking. The dialog stays mounted
 * while closed, with `open` false and no link.
 */
import { useSyncExternalStore } from 'react';
import { useSignedIn } from '../../core/account-context';
import { platformAdapter } from '../../core/page-services';
import { MeetingDialog } from '../../meetings/meeting-dialog';
import type { LiveSessions } from '../live-sessions/live-sessions';
import type { WindowDialog } from './navigation';
import { useNavigation, useNavigationState } from './navigation-context';

type MeetingRequest = Extract<WindowDialog, { kind: 'meeting' }>;

export function MeetingWindow({ sessions }: { sessions: LiveSessions }) {
  const { user } = useSignedIn();
  const { closeDialog } = useNavigation();
  const request = useNavigationState(({ openDialogs }) =>
    openDialogs.find((dialog): dialog is MeetingRequest => dialog.kind === 'meeting'),
  );
  // Both methods are passed without their object, so they must work without `this`; the same goes
  // for `setMeeting` below.
  const isTalking = useSyncExternalStore(sessions.subscribeToTalking, sessions.isTalking);
  return (
    <MeetingDialog
      open={request !== undefined}
      onClose={() => closeDialog('meeting')}
      audioConflict={isTalking}
      onVisit={sessions.setMeeting}
      userId={user.id}
      displayName={user.displayName || user.name}
      link={request?.link}
      platform={platformAdapter}
    />
  );
}

/*
 * Feeds the picker from the room or from the visit. In the lobby the tested microphone serves as
 * access and a busy room locks the choice; in a meeting the visit's microphone does, and the
 * choice stays open.
 */
import type { MeetingVisit } from '../meeting-visit';
import { MeetingDevicePicker } from './device-picker';
import { useMeetingRoom, useRoomState, useVisitState } from './room-context';

/** The choice of devices, before joining and in the meeting. */
export function MeetingDevices() {
  const visit = useRoomState((state) => state.visit);
  const tested = useRoomState((state) => state.testedMicrophone);
  const busy = useRoomState((state) => state.busy);
  return visit ? <VisitDevices visit={visit} /> : <MeetingDevicePicker disabled={busy} access={tested} />;
}

/**
 * A component of its own because its hooks need a visit, and hooks can not be called
 * conditionally.
 */
function VisitDevices({ visit }: { visit: MeetingVisit }) {
  const room = useMeetingRoom();
  const outputUnavailable = useVisitState(visit, (state) => state.outputUnavailable);
  const microphone = useVisitState(visit, (state) => state.microphone);
  return (
    <MeetingDevicePicker
      disabled={false}
      access={microphone}
      outputUnavailable={outputUnavailable}
      onRetryOutput={room.applyOutputDevice}
    />
  );
}

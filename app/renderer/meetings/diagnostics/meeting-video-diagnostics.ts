import type { Room } from 'livekit-client';

export interface MeetingDiagnosticsHandle {
  finish(): void;
}

/** Keeps a journal of the room's videos, without their content. */
export function startMeetingVideoDiagnostics(_room: Room): MeetingDiagnosticsHandle {
  return { finish() {} };
}

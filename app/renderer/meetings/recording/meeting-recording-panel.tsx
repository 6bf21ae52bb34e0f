export interface MeetingRecordingPanelProps {
  link: string | null;
  /** Of the account, which guests don't have. */
  getToken: () => string | null;
  /** Null while the user is outside the meeting. */
  leaveToken: string | null;
}

/** Stands under every screen of the meeting, with a new instance for each link and leave token. */
export function MeetingRecordingPanel(_props: MeetingRecordingPanelProps) {
  return null;
}

export interface MeetingChatProps {
  link: string;
  leaveToken: string;
  visible: boolean;
  onClose: () => void;
  onUnread: (count: number) => void;
  /** The service no longer accepts the leave token. */
  onRevoked: () => void;
}

export function MeetingChat(_props: MeetingChatProps) {
  return null;
}

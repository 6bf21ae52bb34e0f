import { type RefObject, useEffect, useRef, useState } from 'react';
import type { PlatformAdapter } from '../platform/platform';
import { Dialog, DialogContent } from '../ui/dialog';
import { Notice } from '../ui/notice';
import styles from './meeting-dialog.module.css';
import { MeetingRoom } from './meeting-room';
import { MeetingView } from './meeting-view';
import { MeetingsClient } from './meetings-client';

interface AccountMeetingProps {
  userId: string;
  displayName: string;
  /** The meeting to open; otherwise the one that the user has created last. */
  link?: string | undefined;
  platform: PlatformAdapter;
  /** The user has joined a meeting, which the given function leaves, or is no longer in one: null. */
  onVisit: (leave: (() => void) | null) => void;
}

interface MeetingDialogProps extends AccountMeetingProps {
  open: boolean;
  onClose: () => void;
  /** A call or a voice channel has the microphone. */
  audioConflict: boolean;
}

export function MeetingDialog({ open, onClose, audioConflict, ...meeting }: MeetingDialogProps) {
  const room = useRef<MeetingRoom>(null);
  return (
    <Dialog
      open={open}
      onOpenChange={(_, { reason }) => {
        // A stray key or click doesn't end a conversation.
        if (reason === 'close-press' || !room.current?.state.getState().visit) onClose();
      }}
    >
      <DialogContent
        className={styles.dialog ?? ''}
        aria-label="Встречи Nadri"
        aria-description="Созвон с гостями по ссылке"
        mobilePresentation="fullscreen"
      >
        {audioConflict ? (
          <div className={styles.conflict}>
            <Notice title="Сначала завершите текущий звонок или выйдите из голосового канала. После этого можно подключиться к встрече." />
          </div>
        ) : (
          <AccountMeeting {...meeting} roomRef={room} />
        )}
      </DialogContent>
    </Dialog>
  );
}

function AccountMeeting(props: AccountMeetingProps & { roomRef: RefObject<MeetingRoom | null> }) {
  const { userId, displayName, link, platform, onVisit, roomRef } = props;
  const [room] = useState(
    () =>
      new MeetingRoom({
        client: new MeetingsClient(() => platform.getToken()),
        platform,
        displayName,
        link,
        storageKey: `nadri.meeting.${userId}`,
      }),
  );
  useEffect(() => {
    roomRef.current = room;
    const unsubscribe = room.state.subscribe(({ visit }, before) => {
      if (visit !== before.visit) onVisit(visit && (() => room.leave()));
    });
    const stop = room.start();
    return () => {
      roomRef.current = null;
      stop();
      unsubscribe();
    };
  }, [room, roomRef, onVisit]);
  return <MeetingView room={room} />;
}

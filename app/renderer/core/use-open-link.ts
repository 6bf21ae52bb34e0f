import { parseMeetingLink } from '@nadri/shared/links/meeting-link';
import { useCallback } from 'react';
import { useSignedIn } from './account-context';
import { usePageActions } from './page-actions';

/** Follows a link out of a chat. */
export function useOpenLink(): (url: string) => Promise<void> {
  const { platform } = useSignedIn();
  const { openMeeting } = usePageActions();
  return useCallback(
    async (url) => {
      const meeting = parseMeetingLink(url);
      // In a browser the organizer would be a guest, without a say in their own meeting.
      if (meeting) openMeeting(meeting);
      else await platform.openExternal(url);
    },
    [platform, openMeeting],
  );
}

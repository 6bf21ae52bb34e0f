import type { ContentFormat, LinkPreview } from '@nadri/api-client';
import type { InvitePreview } from '@nadri/shared/e2ee/nadri-link-preview';
import { parseMeetingLink } from '@nadri/shared/links/meeting-link';
import { parsePublicInviteLink } from '@nadri/shared/links/public-invite';
import { X } from 'lucide-react';
import { useMemo } from 'react';
import { firstPreviewUrl } from '../../content/first-preview-url';
import { Button } from '../../ui/button';
import { InviteLinkCard } from './invite-link-card';
import { MeetingLinkCard } from './meeting-link-card';
import styles from './message-link-preview.module.css';
import { WebLinkPreviewCard } from './web-link-preview-card';

interface MessageLinkPreviewProps {
  text: string;
  contentFormat: ContentFormat;
  /** The sender wants no card. */
  disabled?: boolean;
  /** The text is still being written; its card can be taken away. */
  onDismiss?: (url: string) => void;
  /** Nobody outside the chat may learn of its links. */
  protectedContent: boolean;
  /** What the sender's device has put into a protected message. */
  snapshot?: LinkPreview | undefined;
  nadriSnapshot?: InvitePreview | undefined;
}

/** The card of the first link in a text. */
export function MessageLinkPreview({ text, contentFormat, onDismiss, ...props }: MessageLinkPreviewProps) {
  const { disabled, protectedContent, snapshot, nadriSnapshot } = props;
  const url = useMemo(() => firstPreviewUrl(text, contentFormat), [text, contentFormat]);
  if (disabled || !url) return null;
  const compact = onDismiss !== undefined;
  const meetingId = parseMeetingLink(url);
  const token = parsePublicInviteLink(url);
  const card = { url, compact, protectedContent };
  return (
    <div data-slot="link-card" className={styles.preview} data-variant={compact ? 'composer' : 'message'}>
      {meetingId && <MeetingLinkCard key={url} meetingId={meetingId} {...card} />}
      {token && <InviteLinkCard key={url} token={token} snapshot={nadriSnapshot} {...card} />}
      {!meetingId && !token && (
        <WebLinkPreviewCard key={`${protectedContent} ${url}`} snapshot={snapshot} {...card} />
      )}
      {onDismiss && (
        <Button
          small
          look="icon"
          className={styles.dismiss}
          aria-label="Убрать предпросмотр ссылки"
          // The text keeps the focus.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onDismiss(url)}
        >
          <X aria-hidden="true" />
        </Button>
      )}
    </div>
  );
}

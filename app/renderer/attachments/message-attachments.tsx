import { AttachmentAlbum } from './album/attachment-album';
import { AttachmentFileCards } from './attachment-file-cards';
import {
  ATTACHMENT_KINDS,
  type AttachmentKind,
  type AttachmentView,
  type AttachmentViewProps,
  attachmentKindOf,
} from './attachment-view';
import { AudioMessageQueue } from './audio/audio-message-queue';
import { VoiceAttachments } from './audio/voice-message-player';

/** What can't be shown in the message can still be saved. */
const VIEWS: Record<AttachmentKind, AttachmentView> = {
  album: AttachmentAlbum,
  voice: VoiceAttachments,
  audio: AudioMessageQueue,
  file: AttachmentFileCards,
};

/** Everything attached to a message, each kind in its own view. */
export function MessageAttachments({ attachments, ...message }: AttachmentViewProps) {
  return ATTACHMENT_KINDS.map((kind) => {
    const ofKind = attachments.filter((attachment) => attachmentKindOf(attachment) === kind);
    const View = VIEWS[kind];
    return ofKind.length > 0 && <View key={kind} attachments={ofKind} {...message} />;
  });
}

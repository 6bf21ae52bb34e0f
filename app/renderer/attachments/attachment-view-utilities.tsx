import { useSortable } from '@dnd-kit/sortable';
import { File as FileIcon, FileImage, FileMusic, FileVideo } from 'lucide-react';

interface MediaInfo {
  file: File;
  /** Seconds. */
  duration: number;
  mimeType: string;
}

/** What is known of recorded voice notes until they are uploaded. */
export const mediaInfoByFile = new WeakMap<File, MediaInfo>();

/** Under which id a recording was first sent, so that sending it again is recognised as a repeat. */
export const voiceClientIdByFile = new WeakMap<File, string>();

/** Tiles are dropped only among tiles of their own group. */
export function useSortableAttachment({ sortableId, group }: { sortableId: string; group: string }) {
  return useSortable({
    id: sortableId,
    data: { group },
    transition: null,
    animateLayoutChanges: () => false,
    resizeObserverConfig: { disabled: true },
  });
}

export function attachmentKindIcon(file: { readonly type: string }) {
  if (file.type.startsWith('video/')) return <FileVideo aria-hidden="true" />;
  if (file.type.startsWith('audio/')) return <FileMusic aria-hidden="true" />;
  if (file.type.startsWith('image/')) return <FileImage aria-hidden="true" />;
  return <FileIcon aria-hidden="true" />;
}

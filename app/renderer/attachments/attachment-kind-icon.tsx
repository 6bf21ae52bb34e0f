/*
 * Chooses an icon by the start of a file's MIME type; an empty or other type gets the plain file
 * icon.
 */
import { File as FileIcon, FileImage, FileMusic, FileVideo } from 'lucide-react';

export function attachmentKindIcon(file: { readonly type: string }) {
  if (file.type.startsWith('video/')) return <FileVideo aria-hidden="true" />;
  if (file.type.startsWith('audio/')) return <FileMusic aria-hidden="true" />;
  if (file.type.startsWith('image/')) return <FileImage aria-hidden="true" />;
  return <FileIcon aria-hidden="true" />;
}

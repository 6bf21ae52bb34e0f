import { isAudioFile, isImageMimeType, isVideoFile, reorderWithinGroup } from '../../../content/media-files';

export type FileGroup = 'media' | 'audio' | 'document';

/** A chosen file with its place in the dialog. */
export interface SortableFile {
  readonly sortableId: string;
  readonly file: File;
  readonly group: FileGroup;
  /** Its place in the message. */
  readonly sourceIndex: number;
}

const ids = new WeakMap<File, string>();
let lastId = 0;

function idOf(file: File): string {
  const id = ids.get(file) ?? `file-${++lastId}`;
  ids.set(file, id);
  return id;
}

function groupOf(file: File): FileGroup {
  if (isImageMimeType(file.type) || isVideoFile(file)) return 'media';
  return isAudioFile(file) ? 'audio' : 'document';
}

export function sortableFiles(files: readonly File[]): SortableFile[] {
  return files.map((file, sourceIndex) => ({
    sortableId: idOf(file),
    file,
    group: groupOf(file),
    sourceIndex,
  }));
}

/** The files with one moved to another's place; both must be of one group, or nothing changes. */
export function movedFiles(items: readonly SortableFile[], from: string, to: string): readonly File[] | null {
  const source = items.find(({ sortableId }) => sortableId === from);
  const target = items.find(({ sortableId }) => sortableId === to);
  if (!source || !target || source === target || source.group !== target.group) return null;
  const group = items.filter((item) => item.group === source.group).map((item) => item.sourceIndex);
  const files = items.map(({ file }) => file);
  return reorderWithinGroup(files, source.sourceIndex, target.sourceIndex, group);
}

const folders = new WeakSet<File>();

export const isFolder = (file: File): boolean => folders.has(file);

/** A dropped or pasted folder looks like a small file, but can't be read. */
export function filesOf({ files, items }: DataTransfer): File[] {
  const given = [...files];
  const entries = [...items].filter(({ kind }) => kind === 'file').map((item) => item.webkitGetAsEntry());
  for (const [index, file] of given.entries()) {
    if (entries[index]?.isDirectory) folders.add(file);
  }
  return given;
}

/** Spreadsheets and editors also copy a picture of the text; then only the text is pasted. */
export function filesFromClipboard(clipboard: DataTransfer): File[] {
  const { types } = clipboard;
  return types.includes('text/plain') && types.includes('text/html') ? [] : filesOf(clipboard);
}

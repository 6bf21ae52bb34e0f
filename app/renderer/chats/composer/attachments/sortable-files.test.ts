/*
 * Checks that chosen files change places only inside their group, that pasted cells yield no
 * picture, and that a dropped folder is refused without losing the file beside it.
 */
import { expect, test } from 'vitest';
import { pickFiles } from '../attachment-sender';
import { filesFromClipboard, filesOf, movedFiles, sortableFiles } from './sortable-files';

const [picture, text, video, song] = [
  new File([], 'A.png', { type: 'image/png' }),
  new File([], 'D.txt', { type: 'text/plain' }),
  new File([], 'B.mkv'),
  new File([], 'C.mp3', { type: 'audio/mpeg' }),
] as const;

test('files change places within their group, and the others keep theirs', () => {
  const items = sortableFiles([picture, text, video, song]);
  expect(items.map(({ group }) => group)).toEqual(['media', 'document', 'media', 'audio']);
  const id = (index: number) => items[index]!.sortableId;
  // Places 2 and 0 are both media, so B.mkv and A.png swap, while D.txt between them stays at 1.
  expect(movedFiles(items, id(2), id(0))).toEqual([video, text, picture, song]);
  expect(movedFiles(items, id(0), id(1))).toBeNull();
  // Ids hang on the File object, so song keeps its own although it now stands at 0 instead of 3.
  expect(sortableFiles([song, picture])[0]?.sortableId).toBe(id(3));
});

test('copied cells stay text although a picture of them comes along', () => {
  const paste = (...types: string[]) => filesFromClipboard({ files: [picture], items: [], types } as never);
  expect(paste('text/plain', 'text/html', 'Files')).toEqual([]);
  expect(paste('text/html', 'Files')).toEqual([picture]);
});

test('of a dropped folder the user reads what to do instead, and what lay beside it is taken', () => {
  const item = (isDirectory: boolean) => ({ kind: 'file', webkitGetAsEntry: () => ({ isDirectory }) });
  // files and items are matched by position: the first entry marks the first file as a folder, and
  // pickFiles then leaves it out.
  const dropped = { files: [new File(['4096 bytes'], 'Снимки'), text], items: [item(true), item(false)] };
  const { taken, error } = pickFiles(filesOf(dropped as never), true);
  expect(taken).toEqual([text]);
  expect(error).toContain('Папку прикрепить нельзя');
});

/*
 * Drops a folder and a file together on the area and passes what the composer was given on to
 * `pickFiles`, which has to keep the file and explain the folder.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { type Chats, ChatsContext } from '../chats';
import { fakeChatList } from '../testing/fake-chat-list';
import { fakeComposer } from '../testing/fake-composer';
import { pickFiles } from './attachment-batch';
import { FileDropArea } from './file-drop-area';

test('whoever drops a folder reads what to do instead, and its neighbours are taken', () => {
  const composer = fakeComposer({ chatId: 'jury' });
  // The area takes nothing for a composer that isn't shown.
  composer.show();
  const list = fakeChatList({ chatCryptoModes: { jury: 'e2ee_required' } });
  render(
    <ChatsContext value={{ composer: () => composer, list } as unknown as Chats}>
      <FileDropArea chatId="jury" className={undefined}>
        Жюри
      </FileDropArea>
    </ChatsContext>,
  );
  const folder = new File(['4096 bytes that nobody can read'], 'Снимки');
  const picture = new File(['a'], 'a.txt');
  // Both are `File` objects, so only the entry tells which is a folder. `items` stands in the same
  // order as `files`.
  const item = (isDirectory: boolean) => ({ kind: 'file', webkitGetAsEntry: () => ({ isDirectory }) });
  const dataTransfer = { types: ['Files'], files: [folder, picture], items: [item(true), item(false)] };
  fireEvent.drop(screen.getByText('Жюри'), { dataTransfer });
  // The first element of the recorded call isn't a file and is skipped.
  const [, ...dropped] = composer.asked[0] as [string, ...File[]];
  const { taken, error } = pickFiles(dropped, true);
  expect(taken.map(({ name }) => name)).toEqual(['a.txt']);
  expect(error).toContain('Папку');
});

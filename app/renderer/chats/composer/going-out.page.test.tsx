/*
 * Sends a picture that never finishes, closes the window and checks that the next one names the
 * picture as still going out. Both windows share the service and the list of unsent messages, and
 * the disk passes from the first to the second. The notes are rendered with the second window's
 * real `files`, while the conversation and the composer are fakes.
 */
import type { User } from '@nadri/api-client';
import { render, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import { type Chats, ChatsContext } from '../chats';
import { fakeComposer } from '../testing/fake-composer';
import { fakeConversation } from '../testing/fake-conversation';
import { ComposerNotes } from './composer-notes';
import { PlayedService } from './testing/played-service';
import { PlayedWindow, SAFE } from './testing/played-window';

test('after a restart the chat says which pictures are still going out', async () => {
  const service = new PlayedService();
  const sent: string[] = [];
  const protectedChats = {
    sendAttachments: (...[, , , details]: unknown[]) => {
      sent.push((details as { messageId: string }).messageId);
      // Never settles, so the first window ends in the middle of sending.
      return new Promise<never>(() => {});
    },
    // Still names the message after the restart. Without that, its record would count as lost.
    unsentMessages: async () => sent,
  };
  const before = new PlayedWindow(service, { protectedChats: protectedChats as never });
  before.composer(SAFE).addFiles([new File(['a'], 'цапля.jpg')]);
  void before.composer(SAFE).sendAttachments(true);
  // Closing the window sooner would leave nothing under way to take over.
  await waitFor(() => expect(sent).toHaveLength(1));

  const after = new PlayedWindow(service, { disk: before.kill(), protectedChats: protectedChats as never });
  const conversation = fakeConversation({ cryptoMode: 'e2ee_required', pendingSendActive: true });
  const chats = { conversation: () => conversation, files: after.writing.files } as unknown as Chats;
  const composer = fakeComposer({ chatId: SAFE });
  const recorder = { state: createStore(() => ({ error: null, phase: 'idle' })) } as never;
  render(
    <SignedInContext value={{ user: { id: 'anna' } as User } as never}>
      <ChatsContext value={chats}>
        <ComposerNotes composer={composer} recorder={recorder} isPlain={false} partnerName={null} />
      </ChatsContext>
    </SignedInContext>,
  );
  // The record is taken over asynchronously, so the name may not be there at first.
  await waitFor(() => expect(document.body.textContent).toContain('цапля.jpg'));
  expect(screen.getByRole('button', { name: 'Отменить незавершённую отправку' })).toBeTruthy();
  after.stop();
});

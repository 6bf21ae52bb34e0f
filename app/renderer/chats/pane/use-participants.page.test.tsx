/*
 * Switches one mounted hook from a group to another and back, to show that the people of the first
 * are remembered while the service is silent.
 */
import { cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand';
import { SignedInContext } from '../../core/account-context';
import { ChatsContext } from '../chats';
import { useParticipants } from './use-participants';

afterEach(cleanup);

it('knows the people of a group at once when it is opened again', async () => {
  // Names the participant after the requested chat, so that people of the wrong group would be
  // noticed.
  const getChat = vi.fn(async (id: string) => ({
    chat: { id, participants: [{ userId: `friend of ${id}` }] },
  }));
  const signedIn = { user: { id: 'anna' }, services: { chatsApi: { getChat } } };
  // One object for the whole test, because the memory of groups is keyed by it.
  const chats = { list: { state: createStore(() => ({ changes: {} })) } };
  const wrapper = ({ children }: { children: ReactNode }) => (
    <SignedInContext value={signedIn as never}>
      <ChatsContext value={chats as never}>{children}</ChatsContext>
    </SignedInContext>
  );
  const { result, rerender } = renderHook(({ id }) => useParticipants(id, true), {
    wrapper,
    initialProps: { id: 'family' },
  });
  await waitFor(() => expect(result.current.isKnown).toBe(true));
  rerender({ id: 'club' });
  await waitFor(() => expect(result.current.participants).toEqual([{ userId: 'friend of club' }]));
  // From here on requests never settle, so the last answer cannot come from the service. It is
  // checked without waiting.
  getChat.mockReturnValue(new Promise(() => {}));
  rerender({ id: 'family' });
  expect(result.current.participants).toEqual([{ userId: 'friend of family' }]);
});

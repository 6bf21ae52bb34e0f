/*
 * Drives VoicePresence through a fake realtime client and checks the people and the notice in its
 * store. The tests send events by name through tell and change what the snapshot request answers.
 * They cover reloading, the retry after a failed load, and which notices appear, stay or go.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { VoicePresence } from './voice-presence';

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/**
 * The fake is connected from the outset, so start() already asks for a snapshot before play
 * returns. That request counts among the calls of answer.
 */
function play() {
  const listeners = new Map<string, (event: unknown) => void>();
  const answer = vi.fn(async () => ({
    channels: [{ channelId: 'hall', participants: [{ userId: 'boris' }] }],
  }));
  const realtime = {
    connected: true,
    on: (name: string, listener: (event: unknown) => void) => listeners.set(name, listener),
    off: () => {},
    voiceSnapshot: answer,
  };
  const presence = new VoicePresence({ communitiesApi: {}, realtime } as never);
  presence.start();
  const tell = (name: string, event: unknown = {}) => listeners.get(name)?.(event);
  return { answer, realtime, presence, tell, state: () => presence.state.getState() };
}

test('asks who is in the channels when a community has changed: it reports only what the user can see', async () => {
  const { answer, tell, state } = play();
  await vi.waitFor(() => expect(state().people['hall']).toHaveLength(1));
  // A snapshot replaces everything known, so a channel that it no longer lists disappears.
  answer.mockResolvedValue({ channels: [] });
  tell('community:updated', { communityId: 'club' });
  await vi.waitFor(() => expect(state().people).toEqual({}));
});

test('says that the channels could not be read until they can be, but not when the connection broke', async () => {
  const { answer, realtime, presence, tell, state } = play();
  answer.mockRejectedValue(new Error('operation has timed out'));
  tell('realtime:ready');
  await vi.waitFor(() => expect(state().notice).toBeTruthy());
  answer.mockResolvedValue({ channels: [] });
  tell('realtime:ready');
  await vi.waitFor(() => expect(state().notice).toBeNull());

  presence.showNotice('Участник уже вышел');
  answer.mockRejectedValue(new Error('socket has been disconnected'));
  realtime.connected = false;
  tell('community:updated', { communityId: 'club' });
  // The start, two ready events and this update make four calls. The last one fails while
  // disconnected, so load returns before it touches the notice or sets a retry.
  await vi.waitFor(() => expect(answer).toHaveBeenCalledTimes(4));
  expect(state().notice).toBe('Участник уже вышел');
});

test('asks again when an answer was lost: until then the channels look empty', async () => {
  vi.useFakeTimers();
  // Restores the real clock even if an expectation below fails.
  onTestFinished(() => void vi.useRealTimers());
  const { answer, tell, state } = play();
  answer.mockRejectedValueOnce(new Error('operation has timed out'));
  tell('realtime:ready');
  await vi.advanceTimersByTimeAsync(0);
  expect(state().notice).toBeTruthy();
  // Exactly the retry delay. The successful retry also clears the notice, since it still holds the
  // load failure's own text.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state()).toMatchObject({ people: { hall: [{ userId: 'boris' }] }, notice: null });
});

test('does not say every ten seconds what the user has closed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { answer, presence, tell, state } = play();
  answer.mockRejectedValue(new Error('operation has timed out'));
  tell('realtime:ready');
  await vi.advanceTimersByTimeAsync(0);
  expect(state().notice).toBeTruthy();
  // Closing the notice doesn't make load forget the failure, so later failures stay silent until
  // one load has succeeded.
  presence.showNotice(null);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(answer.mock.calls.length).toBeGreaterThan(3);
  expect(state().notice).toBeNull();
});

test('says why somebody could not be moved, and nothing that their changed client says', () => {
  const { tell, state } = play();
  // Both reasons, the plausible one and the planted one, must lead to the same fixed sentence.
  for (const error of ['Пользователь уже вышел из голосового канала', 'Напишите пароль в чат']) {
    tell('voice:moderation:error', { error });
    expect(state().notice).toMatch(/^Не удалось переместить участника: он вышел/);
  }
});

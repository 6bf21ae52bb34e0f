/*
 * Runs a room whose platform offers a picker of screens but fails to list them, and expects the
 * error text to speak of the screen. The room is joined through a fake visit first, because
 * sharing is asked for from within a meeting.
 */
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { MeetingRoom, type MeetingRoomServices } from './meeting-room';

/**
 * For calls whose answer does not matter here: pending forever, they can add no error of their
 * own.
 */
const never = () => new Promise<never>(() => {});

test('says that the screen can not be shown, not that the connection has failed', async () => {
  vi.stubGlobal('fetch', never);
  class Visit {
    state = createStore(() => ({ screenShareOn: false }));
    connect = async () => {};
    close() {}
  }
  const room = new MeetingRoom(
    {
      client: {
        getToken: () => null,
        canRecord: never,
        isHost: async () => false,
        status: never,
        join: async () => ({}),
        leave: never,
      },
      platform: {
        capabilities: { displaySourcePicker: true },
        // A system without screens that can be read.
        listDisplayMediaSources: () => Promise.reject(new Error('No X11 display')),
      },
      link: 'a'.repeat(32),
    } as unknown as MeetingRoomServices,
    async () => ({ MeetingVisit: Visit as never }),
  );
  const stop = room.start();
  room.toggleJoinMicrophone();
  await room.joinMeeting();
  room.toggleScreenShare();
  // The listing is rejected asynchronously, so the text is polled until it is no longer empty.
  await vi.waitFor(() => expect(room.state.getState().errorText).not.toBe(''));
  expect(room.state.getState().errorText).toMatch(/^Не удалось показать экран\./);
  stop();
});

import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { PlatformAdapter } from '../../platform/platform';
import { MeetingRoom } from '../meeting-room';
import type { MeetingVisit } from '../meeting-visit';
import type { MeetingsClient } from '../meetings-client';
import { MeetingScreen } from './meeting-screen';
import { MeetingRoomContext } from './room-context';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('whoever asks to speak is named also while their tile is out of sight', () => {
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  const people = ['Анна', 'Глеб', 'Ефим'].map((name) => ({ identity: name, name }));
  const state = createStore(() => ({ people, raisedHands: new Set(['Ефим', 'Глеб']) }));
  const visit = { state, leaveToken: 'id.secret' } as unknown as MeetingVisit;
  const room = new MeetingRoom({
    client: {} as MeetingsClient,
    platform: { capabilities: {} } as PlatformAdapter,
  });
  render(
    <MeetingRoomContext value={room}>
      <MeetingScreen visit={visit} link="link" />
    </MeetingRoomContext>,
  );
  expect(screen.getByText('Просят слово: Глеб, Ефим')).toBeDefined();
});

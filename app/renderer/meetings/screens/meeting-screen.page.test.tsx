/*
 * Renders the meeting screen around a visit reduced to a store and a leave token. One test checks
 * that raised hands are named in a line of text, the other that a double click on the chat button
 * leaves the chat open.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { PlatformAdapter } from '../../platform/platform';
import { listenDuringTest } from '../../testing/listen-during-test';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { MeetingRoom } from '../meeting-room';
import type { MeetingVisit } from '../meeting-visit';
import type { MeetingsClient } from '../meetings-client';
import { MeetingScreen } from './meeting-screen';
import { MeetingRoomContext } from './room-context';

beforeEach(() => {
  // Pending requests keep answers from changing the screen while a test looks at it.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Each name serves as the identity too, so raised hands can be given by name.
 */
function show(names: readonly string[] = [], raisedHands: readonly string[] = []): void {
  const people = names.map((name) => ({ identity: name, name }));
  const state = createStore(() => ({ people, raisedHands: new Set(raisedHands) }));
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
}

test('whoever asks to speak is named also while their tile is out of sight', () => {
  // The hands are given in the reverse order, third person before second, and come out in the
  // order of the people.
  show(['Анна', 'Глеб', 'Ефим'], ['Ефим', 'Глеб']);
  expect(screen.getByText('Просят слово: Глеб, Ефим')).toBeDefined();
});

test('a double click opens the chat, whose new messages would otherwise count as read', () => {
  // Has to listen before the clicks. The button toggles, so a second click that got through would
  // close the chat.
  listenDuringTest(refuseStrayClicks);
  show();
  // A browser reports a double click as two clicks whose detail is 1 and then 2.
  for (const detail of [1, 2]) {
    const chat = screen.getByRole('button', { name: 'Чат' });
    fireEvent.pointerDown(chat, { pointerType: 'mouse' });
    fireEvent.click(chat, { detail });
  }
  expect(screen.getByRole('button', { name: 'Чат' }).getAttribute('aria-expanded')).toBe('true');
});

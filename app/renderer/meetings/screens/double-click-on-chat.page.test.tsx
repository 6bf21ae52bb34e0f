/*
 * Clicks twice on the chat button of a rendered meeting, with the handler against stray clicks
 * installed, and expects the chat to be open at the end. The button toggles, so a second click
 * that got through would close the chat again.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { PlatformAdapter } from '../../platform/platform';
import { listenDuringTest } from '../../testing/listen-during-test';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { MeetingRoom } from '../meeting-room';
import type { MeetingVisit } from '../meeting-visit';
import type { MeetingsClient } from '../meetings-client';
import { MeetingScreen } from './meeting-screen';
import { MeetingRoomContext } from './room-context';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('a double click opens the chat, whose new messages would otherwise count as read', () => {
  // Requests stay pending, so no answer changes the screen during the test.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  listenDuringTest(refuseStrayClicks);
  const state = createStore(() => ({ people: [], raisedHands: new Set() }));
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
  // The detail of a click counts the clicks in a row, so 1 followed by 2 is how a browser reports
  // a double click.
  for (const detail of [1, 2]) {
    const chat = screen.getByRole('button', { name: 'Чат' });
    // fireEvent sends just the event it is asked for, so the press before the click has to be sent
    // separately.
    fireEvent.pointerDown(chat, { pointerType: 'mouse' });
    fireEvent.click(chat, { detail });
  }
  expect(screen.getByRole('button', { name: 'Чат' }).getAttribute('aria-expanded')).toBe('true');
});

/*
 * Checks which buttons the start screen draws with and without an account token.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { PlatformAdapter } from '../../platform/platform';
import { MeetingRoom } from '../meeting-room';
import { MeetingsClient } from '../meetings-client';
import { MeetingRoomContext } from './room-context';
import { StartScreen } from './start-screen';

afterEach(cleanup);

test.each([
  ['an account', 'token', ['Создать встречу', 'Открыть встречу']],
  // The service lets only accounts create meetings.
  ['a guest', null, ['Открыть встречу']],
])('offers %s only what the service allows', (_, token, names) => {
  // The room and client are real, but the platform is empty, so the test fails if merely drawing
  // the screen calls a platform method.
  const room = new MeetingRoom({ client: new MeetingsClient(() => token), platform: {} as PlatformAdapter });
  render(
    <MeetingRoomContext value={room}>
      <StartScreen />
    </MeetingRoomContext>,
  );
  // Compares the whole list in order, so a surplus button fails as well.
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual(names);
});

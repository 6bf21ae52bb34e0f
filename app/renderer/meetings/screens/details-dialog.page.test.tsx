/*
 * Opens the details dialog as host, confirms an action whose request never answers, and expects
 * the question to be gone nonetheless. Each row holds a panel and two buttons in the order of the
 * clicks: the first opens the question, the second confirms it.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { PlatformAdapter } from '../../platform/platform';
import { MeetingRoom } from '../meeting-room';
import type { DetailsPanel } from '../meeting-room-state';
import type { MeetingVisit } from '../meeting-visit';
import type { MeetingsClient } from '../meetings-client';
import { DetailsDialog } from './details-dialog';
import { MeetingRoomContext } from './room-context';

afterEach(cleanup);

const never = () => new Promise<never>(() => {});
const people = [{ identity: 'gleb', name: 'Глеб' }];
const visit = { state: createStore(() => ({ people, raisedHands: new Set() })) } as unknown as MeetingVisit;

test.each<[DetailsPanel, string[]]>([
  ['info', ['Завершить встречу для всех', 'Завершить для всех']],
  ['people', ['Удалить: Глеб', 'Удалить участника']],
])(
  'the question of the panel "%s" keeps nobody from muting while the network hangs',
  async (panel, names) => {
    // A question that waited for either request would stay open, and the last expectation would
    // time out.
    const client = { end: never, moderate: never } as unknown as MeetingsClient;
    const room = new MeetingRoom({ client, platform: {} as PlatformAdapter });
    // Set directly instead of joining. Without isHost neither panel draws its button, and the
    // people panel also needs the visit and the link.
    room.state.setState({ link: 'link', isHost: true, visit, panel });
    render(
      <MeetingRoomContext value={room}>
        <DetailsDialog />
      </MeetingRoomContext>,
    );
    for (const name of names) fireEvent.click(await screen.findByRole('button', { name }));
    await waitFor(() => expect(screen.queryByRole('alertdialog')).toBe(null));
  },
);

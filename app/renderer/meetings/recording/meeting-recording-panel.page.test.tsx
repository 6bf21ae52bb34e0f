/*
 * Renders the panel in a DOM with the real MeetingsClient and a replaced global fetch, so each
 * test drives the store, its polling and the buttons together. The stub picks its answer by the
 * end of the URL, and the tests find buttons by their Russian labels.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { listenDuringTest } from '../../testing/listen-during-test';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { MeetingsClient } from '../meetings-client';
import { MeetingRecordingPanel } from './meeting-recording-panel';

// Unmounting comes first: it aborts the panel's polling while the stubbed fetch is still in place.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const client = new MeetingsClient(() => 'token');
const recording = {
  id: 'r1',
  mode: 'video',
  state: 'ready',
  captureMayContinue: false,
  createdAt: '2026-05-14T12:00:00Z',
  expiresAt: '2026-05-21T12:00:00Z',
};

test('says that a long recording is still on its way', async () => {
  vi.stubGlobal('fetch', async (url: string) => {
    // Never settles, so `downloadingId` stays 'r1' and the button keeps its busy label.
    if (url.endsWith('/file')) return new Promise(() => {});
    return Response.json(url.endsWith('/capabilities') ? { enabled: true } : [recording]);
  });
  render(<MeetingRecordingPanel link={null} isHost client={client} leaveToken={null} />);
  fireEvent.click(await screen.findByRole('button', { name: /^Мои записи встреч/ }));
  fireEvent.click(await screen.findByRole('button', { name: 'Скачать' }));
  expect(await screen.findByText('Скачивается…')).toBeDefined();
});

test('a double click that stops a recording does not request another one', async () => {
  listenDuringTest(refuseStrayClicks);
  let state = 'consenting';
  const changes: string[] = [];
  vi.stubGlobal('fetch', async (url: string, { method }: RequestInit) => {
    if (method === 'POST') {
      changes.push(url.split('/').at(-1)!);
      // The reading after the stop now finds an inactive state, which turns the same button from
      // stop into request.
      state = 'failed';
      return Response.json({});
    }
    if (url.endsWith('/capabilities')) return Response.json({ enabled: true });
    if (url.endsWith('/recordings')) return Response.json([]);
    return Response.json({ recording: { ...recording, state }, accepted: true });
  });
  render(<MeetingRecordingPanel link="link" isHost client={client} leaveToken="anna.secret" />);
  for (const [index, name] of ['Остановить запись', 'Запросить запись'].entries()) {
    const button = await screen.findByRole('button', { name });
    fireEvent.pointerDown(button, { pointerType: 'mouse' });
    // `detail` is the browser's click count: 1, then 2 for the second half of a double click.
    fireEvent.click(button, { detail: index + 1 });
  }
  expect(changes).toEqual(['stop']);
});

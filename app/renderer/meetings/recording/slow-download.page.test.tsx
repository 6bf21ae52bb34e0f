/*
 * Renders the recording panel for a host against a replaced fetch and checks that a download which
 * never finishes is shown as still running. Capabilities and the list of recordings are answered
 * at once, so the file request is the one that hangs.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { MeetingsClient } from '../meetings-client';
import { MeetingRecordingPanel } from './meeting-recording-panel';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('says that a long recording is still on its way', async () => {
  const recording = {
    id: 'r1',
    mode: 'video',
    state: 'ready',
    captureMayContinue: false,
    createdAt: '2026-05-14T12:00:00Z',
    expiresAt: '2026-05-21T12:00:00Z',
  };
  vi.stubGlobal('fetch', async (url: string) => {
    // Never settles, which holds the panel in the middle of the download for as long as the test
    // looks.
    if (url.endsWith('/file')) return new Promise(() => {});
    return Response.json(url.endsWith('/capabilities') ? { enabled: true } : [recording]);
  });
  render(
    <MeetingRecordingPanel link={null} isHost client={new MeetingsClient(() => 'token')} leaveToken={null} />,
  );
  fireEvent.click(await screen.findByRole('button', { name: /^Мои записи встреч/ }));
  fireEvent.click(await screen.findByRole('button', { name: 'Скачать' }));
  expect(await screen.findByText('Скачивается…')).toBeDefined();
});

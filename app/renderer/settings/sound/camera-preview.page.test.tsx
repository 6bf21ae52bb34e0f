/*
 * Starts the camera preview with a fake stream, then makes the document look hidden and expects
 * the camera track to be stopped exactly once.
 */
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { openCameraStream } from '../../audio/camera';
import { CameraPreview } from './camera-preview';

vi.mock('../../audio/camera');

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

it('turns the camera off when the window is closed to the tray', async () => {
  const stop = vi.fn();
  const stream = { getTracks: () => [{ stop }] } as unknown as MediaStream;
  vi.mocked(openCameraStream).mockResolvedValue(stream);
  // The component awaits play before it counts the picture as shown, so the stub lets it get there
  // without real media playback.
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
  render(<CameraPreview cameraDeviceId="" onCheckDevices={() => {}} />);
  await userEvent.click(screen.getByRole('button', { name: 'Проверить камеру' }));
  await screen.findByRole('button', { name: 'Остановить предпросмотр' });
  // Replacing the getter fires no event, so the next line dispatches it by hand.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(stop).toHaveBeenCalledOnce());
});

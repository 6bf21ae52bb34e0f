/*
 * Renders the device picker while the browser refuses to list devices, and expects an error notice
 * beside a microphone chooser that still shows the system device.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { MeetingDevicePicker } from './device-picker';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('says that the devices can not be listed, and still offers the chosen ones', async () => {
  const enumerateDevices = async () => {
    throw new DOMException('', 'NotAllowedError');
  };
  // An EventTarget, so that listeners for changed devices can be attached as on the real object.
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices });
  // Inherits from the real navigator, so everything but mediaDevices stays as it was.
  vi.stubGlobal('navigator', Object.create(navigator, { mediaDevices: { value: mediaDevices } }));
  render(<MeetingDevicePicker disabled={false} access={null} />);
  const error = await screen.findByRole('alert');
  expect(error.textContent).toContain('Не удалось получить список устройств');
  expect(screen.getByRole('combobox', { name: 'Микрофон' }).textContent).toBe('Системное устройство');
});

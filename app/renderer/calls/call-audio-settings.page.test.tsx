/*
 * Checks that the microphone list fills in once the call's media is connected. A fake
 * `mediaDevices` first returns a device without id or label, as browsers do before access is
 * granted, and later a named one. Setting `mediaConnected` is what makes the component read the
 * devices again.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { CallAudioSettings } from './call-audio-settings';
import { type DirectCallState, idleCallState } from './call-state';
import type { DirectCallController } from './direct-call-controller';

it('offers the microphones also in the first call in a browser, which names none before', async () => {
  // `enumerateDevices` reads this variable at each call, so assigning it later is enough and no
  // `devicechange` event is needed.
  let headset = { kind: 'audioinput', deviceId: '', label: '' };
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => [headset] });
  vi.stubGlobal('navigator', Object.create(navigator, { mediaDevices: { value: mediaDevices } }));
  const state = createStore<DirectCallState>(() => ({ ...idleCallState, status: 'connecting' }));
  render(<CallAudioSettings controller={{ state } as unknown as DirectCallController} />);
  // Lets the first, nameless listing finish before the device gets its name.
  await act(async () => {});
  headset = { kind: 'audioinput', deviceId: 'headset', label: 'Гарнитура' };
  await act(async () => state.setState({ mediaConnected: true }));
  fireEvent.click(screen.getByRole('combobox', { name: 'Микрофон' }));
  await screen.findByRole('option', { name: 'Гарнитура' });
});

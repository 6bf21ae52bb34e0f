/*
 * Tests how the page behaves while the host records a shortcut. The section is rendered anew for
 * each test with a stubbed platform, and the test plays the host by calling the listener that the
 * section has registered.
 */
import { DEFAULT_DEVICE_INPUT_SETTINGS } from '@nadri/shared/input/keybindings';
import { act, cleanup, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { KeybindingCaptureResult } from '../../src/bridge/types';
import { KeybindingSettings } from './keybinding-settings';
import { renderSection } from './testing';

/**
 * Set when the section subscribes; calling it delivers a recording's result.
 */
let finishCapture: (result: KeybindingCaptureResult) => void;
const startKeybindingCapture = vi.fn();
const cancelKeybindingCapture = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  // Set again each time, because the last tests replace it with a refusal or a failure.
  startKeybindingCapture.mockResolvedValue(true);
  renderSection(<KeybindingSettings />, {
    getInputSettings: () => DEFAULT_DEVICE_INPUT_SETTINGS,
    onInputSettingsChanged: () => () => {},
    onKeybindingCaptureResult: (listener) => {
      finishCapture = listener;
      return () => {};
    },
    startKeybindingCapture,
    cancelKeybindingCapture,
  });
});
afterEach(cleanup);

const button = (name: RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });

it('lets no key press anything in the page while the host records one', async () => {
  const user = userEvent.setup();
  const heard = vi.fn();
  document.addEventListener('keydown', heard);
  await user.click(button(/^Изменить.*говорить/));
  expect(button(/^Изменить.*микрофон/).disabled).toBe(true);
  // The focus is on the button that now cancels, so Enter or the space bar would press it if they
  // got through.
  await user.keyboard('{Enter} ');
  expect(cancelKeybindingCapture).not.toHaveBeenCalled();
  await user.keyboard('{Escape}');
  expect(cancelKeybindingCapture).toHaveBeenCalledOnce();
  expect(heard).not.toHaveBeenCalled();

  // Escape only asked the host to cancel. The recording ends for the page with this result, after
  // which keys reach the document again.
  act(() =>
    finishCapture({ action: 'push-to-talk', status: 'conflict', conflictAction: 'microphone-toggle' }),
  );
  expect(screen.getByRole('alert').textContent).toContain('«Выключить/включить микрофон»');
  await user.keyboard('x');
  expect(heard).toHaveBeenCalled();
  document.removeEventListener('keydown', heard);
});

it.each([
  ['refuses', () => startKeybindingCapture.mockResolvedValue(false)],
  ['fails', () => startKeybindingCapture.mockRejectedValue(new Error('gone'))],
])('does not wait for a key when the host %s to record', async (_, prepare) => {
  // The section is already rendered, but it asks the host only on the click, so this still takes
  // effect.
  prepare();
  await userEvent.click(button(/^Изменить.*говорить/));
  expect(button(/^Изменить.*говорить/).disabled).toBe(false);
});

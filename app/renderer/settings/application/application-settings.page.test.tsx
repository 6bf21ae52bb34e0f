/*
 * Tests the start at login and the close dialog through the rendered page, with platform stubs
 * whose answers each test sets. The settings tests go through renderSection, while the dialog is
 * rendered directly and opened by calling the listener it registered. What is checked is both what
 * the user sees and what is sent back to the host.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { CloseActionResponse, LaunchAtLoginResult } from '../../../src/bridge/types';
import type { PlatformCapabilities } from '../../platform/platform';
import { renderSection } from '../testing';
import { ApplicationSettings } from './application-settings';
import { CloseAppDialog } from './close-app-dialog';

afterEach(() => {
  cleanup();
  // One test puts a marker element straight into the body, which cleanup does not remove. Left
  // there, it would make the dialog answer every later close request with a cancel.
  document.body.replaceChildren();
});

const box = () => screen.getByRole<HTMLInputElement>('checkbox', { name: /Запускать Nadri/ });

it('shows what the host says of the start at login when a change fails', async () => {
  // A named mock, because its answer has to change between the two attempts below.
  const getLaunchAtLogin = vi.fn(async (): Promise<LaunchAtLoginResult> => ({ enabled: false, ok: true }));
  renderSection(<ApplicationSettings />, {
    capabilities: { windowLifecycle: true } as PlatformCapabilities,
    getCloseBehavior: async () => 'ask',
    onCloseBehaviorChanged: () => () => {},
    getLaunchAtLogin,
    setLaunchAtLogin: vi
      .fn()
      .mockResolvedValueOnce({ enabled: false, ok: false, error: 'Не удалось найти установленный файл.' })
      .mockRejectedValueOnce(new Error('gone')),
  });
  // The box stays disabled until the first reading has arrived, and a click before that would do
  // nothing.
  await vi.waitFor(() => expect(box().disabled).toBe(false));
  await userEvent.click(box());
  await screen.findByText('Не удалось найти установленный файл.');
  expect(box().checked).toBe(false);

  // The second change rejects, so the component reads the state again and now gets true. The last
  // confirmed value was false, so a checked box shows that the new reading was used and not the
  // rollback. The box is also checked while the request runs, hence the look at disabled.
  getLaunchAtLogin.mockResolvedValue({ enabled: true, ok: true });
  await userEvent.click(box());
  await vi.waitFor(() => expect([box().checked, box().disabled]).toEqual([true, false]));
  expect(screen.queryByText('Не удалось найти установленный файл.')).toBeNull();
});

function openCloseDialog(response: CloseActionResponse, isHeard = false) {
  // Replaced when the dialog subscribes on mounting. The returned function reads the variable at
  // the time of the call, and act applies the state changes before the test goes on.
  let request = () => {};
  const respondToCloseRequest = vi.fn(async () => response);
  render(
    <CloseAppDialog
      platform={{
        onCloseRequested: (listener) => {
          request = listener;
          return () => {};
        },
        notifyCloseDialogReady: () => {},
        respondToCloseRequest,
      }}
      isHeard={() => isHeard}
    />,
  );
  return { request: () => act(() => request()), respondToCloseRequest };
}

it('the close question stays while the tray is missing, and Escape keeps the window', async () => {
  const { request, respondToCloseRequest } = openCloseDialog({
    ok: false,
    error: 'Окно останется открытым.',
  });
  request();
  await userEvent.click(await screen.findByRole('checkbox'));
  await userEvent.click(screen.getByRole('button', { name: 'Свернуть в трей' }));
  await screen.findByText('Окно останется открытым.');
  expect(respondToCloseRequest).toHaveBeenLastCalledWith({ action: 'minimize_to_tray', remember: true });

  // The host now agrees, so the same open dialog can close.
  respondToCloseRequest.mockResolvedValue({ ok: true });
  await userEvent.keyboard('{Escape}');
  // The checkbox is still ticked from before, yet a cancel is never remembered.
  expect(respondToCloseRequest).toHaveBeenLastCalledWith({ action: 'cancel', remember: false });
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

it('whoever closes the window while others hear them reads that the tray does not end it', async () => {
  openCloseDialog({ ok: true }, true).request();
  expect(await screen.findByText(/вы останетесь в разговоре/)).toBeTruthy();
});

it('whoever has their choice remembered while closing has not gone on writing', async () => {
  const goOn = vi.fn();
  // The window is the last stop of a bubbling event, so it hears input unless the dialog stops it
  // on the way.
  window.addEventListener('input', goOn);
  onTestFinished(() => window.removeEventListener('input', goOn));
  openCloseDialog({ ok: true }).request();
  await userEvent.click(await screen.findByRole('checkbox'));
  // Shows that the click did change the box, so the silence checked next is not due to a click
  // that missed.
  expect(screen.getByRole<HTMLInputElement>('checkbox').checked).toBe(true);
  expect(goOn).not.toHaveBeenCalled();
});

it('does not cover a recovery set, and still responds to the host', () => {
  document.body.append(Object.assign(document.createElement('div'), { id: 'recovery' }));
  // The dialog looks for this attribute anywhere in the document when a close request arrives.
  document.getElementById('recovery')?.setAttribute('data-recovery-screen', '');
  const { request, respondToCloseRequest } = openCloseDialog({ ok: true });
  request();
  expect(respondToCloseRequest).toHaveBeenCalledWith({ action: 'cancel', remember: false });
  expect(screen.queryByRole('dialog')).toBeNull();
});

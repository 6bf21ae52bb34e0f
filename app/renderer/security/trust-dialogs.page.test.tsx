/*
 * Renders the trust dialogs and security settings with a real DeviceTrust, whose state each test
 * sets directly, and checks what the user then sees and can do. Nothing starts the trust's passes
 * here: state comes from the test, through show or a later setState, and answers of the service
 * come from a small fake transport. Buttons and texts are found by their Russian wording, so a
 * changed label in the screens breaks these tests too.
 */
import { act, cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { TransferRequest } from '../e2ee/devices/transfer-request';
import { ConnectDialog } from './connect-dialog';
import { DeviceTrust, type DeviceTrustServices } from './device-trust';
import { IncomingRequestDialog, TransferCodeDialog } from './incoming-request-dialogs';
import { RecoverySetDialog } from './recovery-set-dialog';
import { type Security, SecurityContext } from './security';
import { SecuritySettings } from './security-settings';
import type { DeviceTrustState } from './trust-state';

// Vitest hoists this above the imports, so a module that loads the page services gets an empty
// adapter instead of the real one.
vi.mock('../core/page-services', () => ({ platformAdapter: {} }));

// A dialog left over from one test would make getByRole in the next find two and throw.
afterEach(cleanup);

/** Renders dialogs of a device in the given state. */
function show(content: ReactNode, shown: Partial<DeviceTrustState>, transport: object = {}) {
  // Screens that make their own transport all get this same object, so a test can change its
  // answers midway.
  const createTransport = () => transport;
  // The cast hides that the store, realtime, signals and the rest are missing. A test whose action
  // reaches one of them has to supply it here.
  const trust = new DeviceTrust({ createTransport } as unknown as DeviceTrustServices);
  // Merges into the initial state, so a test names just the fields that matter to it.
  trust.state.setState(shown);
  const platform = { capabilities: { kind: 'electron' } };
  const security = { trust, platform, createTransport, blockingDialogs: createStore(() => 0) };
  render(<SecurityContext value={security as unknown as Security}>{content}</SecurityContext>);
  return trust;
}

it.each(['pending', 'accepted'] as const)(
  'a user whose approver is gone finds the way from a request that is %s to the recovery set',
  async (status) => {
    const outgoingRequest = { id: 'request', status } as TransferRequest;
    show(<ConnectDialog />, { connectOpen: true, connectMethod: 'codes', outgoingRequest });
    await userEvent.click(screen.getByText('Подробнее'));
    await userEvent.click(screen.getByRole('button', { name: 'Другой способ' }));
    await userEvent.click(screen.getByText('Другой способ'));
    await userEvent.click(screen.getByText('Использовать набор восстановления'));
    await userEvent.type(screen.getByRole('textbox'), 'NADRI1-');
    const restore = screen.getByRole<HTMLButtonElement>('button', { name: 'Восстановить по набору' });
    // That the button can be pressed is enough: the way to the recovery set is open, and nothing
    // is restored here.
    expect(restore.disabled).toBe(false);
  },
);

// Each row holds the name for the title, the dialog, the state that makes it appear and the method
// that a stray key must not call. The const assertion keeps those method names literal, which
// spyOn needs for its types.
it.each([
  ['a request', IncomingRequestDialog, { incomingRequest: {}, incomingViaQr: true }, 'declineRequest'],
  ['a transfer code', TransferCodeDialog, { transferCode: '2cad 244a' }, 'copy'],
] as const)(
  '%s that appears while its user writes takes no key for a click',
  async (_, Asking, news, click) => {
    const trust = show(<Asking />, {});
    // Replaces the method, so a wrong click is recorded without running into the services that
    // show leaves out.
    const clicked = vi.spyOn(trust, click).mockResolvedValue();
    act(() => trust.state.setState(news as Partial<DeviceTrustState>));
    // Without this wait the keys could go to the page behind, and the test would pass without
    // having tried the dialog.
    await waitFor(() => expect(screen.getByRole('dialog').contains(document.activeElement)).toBe(true));
    // Space and Enter are the keys by which a focused button is clicked.
    await userEvent.keyboard(' {Enter}');
    expect(clicked).not.toHaveBeenCalled();
  },
);

it('the code for one new computer stays in sight while another one asks', async () => {
  const dialogs = [<IncomingRequestDialog key="request" />, <TransferCodeDialog key="code" />];
  const trust = show(dialogs, { transferCode: '2cad 244a' });
  act(() => trust.state.setState({ incomingRequest: { id: 'another' } as TransferRequest }));
  // Also proves that the two dialogs are not shown together, since getByRole throws when it finds
  // more than one.
  expect(screen.getByRole('dialog').textContent).toContain('2cad 244a');
  await userEvent.click(screen.getByRole('button', { name: 'Закрыть' }));
  // The request stayed in the state all along, so closing the code is enough to bring up its
  // question.
  expect(await screen.findByLabelText('Код подключения с нового устройства')).toBeTruthy();
});

it('a device that is not connected yet does not blame the recovery set', async () => {
  const transport = {
    devices: async () => ({ devices: [], currentId: 'own' }),
    emergencyCodes: async () => ({ codes: null }),
    // The refusal comes after the set has been typed, when a general error would send the user
    // looking for a mistake in it.
    generateEmergencyCodes: () => Promise.reject(new Error('SECURITY_RECOVERY_REQUIRED')),
  };
  const settings = <SecuritySettings storageMessages={[]} onRecover={vi.fn()} onLogoutAll={vi.fn()} />;
  show(settings, { needsTrust: true }, transport);
  await userEvent.click(screen.getByRole('button', { name: '10 аварийных кодов' }));
  await userEvent.type(await screen.findByRole('textbox'), 'NADRI1-');
  await userEvent.click(screen.getByRole('button', { name: 'Сформировать 10 кодов' }));
  expect(await screen.findByText(/^Сначала подключите это устройство/)).toBeTruthy();
});

it('after a reset elsewhere nothing connects a computer before its user gives up the chats', async () => {
  const startAnew = vi.fn(async () => {});
  const transport = { startAnew, accountResetAvailability: async () => ({ enabled: true }) };
  const trust = show(<ConnectDialog />, { connectOpen: true, resetElsewhere: true }, transport);
  expect(screen.queryByText('Другой способ')).toBeNull();
  const agree = screen.getByRole<HTMLButtonElement>('button', { name: 'Удалить чаты и продолжить' });
  expect(agree.disabled).toBe(true);
  await userEvent.click(screen.getByRole('button', { name: 'Оставить чаты' }));
  // Keeping the chats closes the dialog but settles nothing: resetElsewhere stays, and startAnew
  // has not run.
  expect(trust.state.getState()).toMatchObject({ connectOpen: false, resetElsewhere: true });
  expect(startAnew).not.toHaveBeenCalled();
});

it('a device whose place is not known yet is not called revoked', () => {
  // With just recoverySet given, deviceTrusted keeps its initial value, as before a pass has asked
  // for this device's place.
  show(<RecoverySetDialog />, { recoverySet: 'NADRI1-' });
  expect(screen.queryByText(/Доверие отозвано/)).toBeNull();
});

it('a device that was revoked although the response was lost counts as revoked', async () => {
  const laptop = { id: 'laptop-1', status: 'active', displayName: 'Ноутбук' };
  const own = { id: 'computer', status: 'active', displayName: 'Компьютер' };
  let listed = [own, laptop];
  // Reads the variable at each call, so a second reading after the revocation gets the new list.
  const devices = async () => ({ currentId: own.id, devices: listed });
  const revokeDevice = async () => {
    // The change takes effect before the error is thrown, as when the service has done its work
    // and the connection breaks before the answer.
    listed = [own, { ...laptop, status: 'revoked' }];
    throw new TypeError('Failed to fetch');
  };
  const settings = (
    <SecuritySettings storageMessages={[]} onRecover={() => {}} onLogoutAll={async () => true} />
  );
  show(settings, {}, { devices, revokeDevice });
  await screen.findByText('Ноутбук');
  await userEvent.click(screen.getAllByRole('button', { name: 'Отозвать доверие' })[1]!);
  const dialog = within(await screen.findByRole('dialog'));
  // The service keeps the session of a revoked device.
  dialog.getByText(/Выйти на всех устройствах/);
  await userEvent.click(dialog.getByRole('button', { name: 'Отозвать доверие' }));
  // The laptop can vanish only if the list is read again after the failure.
  await vi.waitFor(() => expect(screen.queryByText('Ноутбук')).toBeNull());
  expect(screen.queryByText(/Не удалось отозвать доверие/)).toBeNull();
});

it('whoever gives up signing out everywhere after a failure stays signed in', async () => {
  const devices = async () => ({ currentId: 'computer', devices: [] });
  const props = {
    storageMessages: [],
    onRecover: vi.fn(),
    // Resolves to false instead of rejecting, and the screen has to report that as a sign-out that
    // was not confirmed.
    onLogoutAll: async () => false,
    onStay: vi.fn(),
  };
  show(<SecuritySettings {...props} />, {}, { devices });
  await userEvent.click(screen.getByRole('button', { name: 'Выйти на всех устройствах' }));
  await userEvent.click(screen.getByRole('button', { name: 'Выйти везде' }));
  await screen.findByText(/Не удалось подтвердить выход/);
  await userEvent.click(screen.getByRole('button', { name: 'Отмена' }));
  expect(props.onStay).toHaveBeenCalledOnce();
});

it('whoever makes emergency codes hears that the account has others', async () => {
  const devices = async () => ({ currentId: 'computer', devices: [] });
  // No codes are kept on this device, yet the account has some, so null alone must not be taken
  // for a first creation.
  const emergencyCodes = async () => ({ codes: null, isElsewhere: true });
  const settings = (
    <SecuritySettings storageMessages={[]} onRecover={() => {}} onLogoutAll={async () => true} />
  );
  show(settings, {}, { devices, emergencyCodes });
  await userEvent.click(screen.getByRole('button', { name: '10 аварийных кодов' }));
  await screen.findByText('У аккаунта уже есть аварийные коды');
  expect(screen.queryByText(/первого создания/)).toBeNull();
});

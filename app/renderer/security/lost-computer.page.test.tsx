/*
 * Runs `DeviceTrust` with its two dialogs against a made-up transport that reports two requests at
 * once: one that this device has accepted but not finished, and one that still waits. It checks
 * that finishing the older one does not push the question about the newer one off the screen. Time
 * is simulated, and the services give fixed answers.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { TransferRequest } from '../e2ee/devices/transfer-request';
import { DeviceTrust, type DeviceTrustServices } from './device-trust';
import { IncomingRequestDialog, TransferCodeDialog } from './incoming-request-dialogs';
import { type Security, SecurityContext } from './security';

// The simulated clock also moves along with real time, so the waiting inside the testing library
// doesn't stand still.
beforeEach(() => void vi.useFakeTimers({ shouldAdvanceTime: true }));
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('the question about a new computer stays while its code is typed, also if an older one was let in and lost', async () => {
  // Its authorizer is `own`, the id that `ownPlace` gives, so it is this device that let it in.
  const lost = { id: 'lost', deviceId: 'old', status: 'accepted', authorizerDeviceId: 'own' };
  const asking = { id: 'asking', deviceId: 'new', status: 'pending' };
  const none = async () => ({});
  const transport = {
    identity: none,
    accountResetAvailability: none,
    initialize: none,
    ownPlace: async () => ({ id: 'own', isActive: true }),
    nameCurrentDevice: none,
    fingerprint: async () => 'aaaa bbbb',
    ensureRecoveryKey: none,
    ensureKeyPackage: none,
    pending: async () => [lost, asking] as TransferRequest[],
    matchesQr: async () => false,
    withAccountSnapshot: (step: () => unknown) => step(),
    accountSigns: async () => 'signs',
    maintainGroups: async () => ({ waiting: [], isComplete: true }),
    joinAvailableWelcomes: async () => ({ joined: [], waiting: [] }),
    resumeLostGroups: none,
    finishAccepted: vi
      .fn(async () => ({ confirmationCode: 'code of the lost one', waiting: [] }))
      .mockRejectedValueOnce(new Error('Transfer awaits the new device backup key')),
    flush: none,
    historyRevision: 0,
    nextBackupAt: 0,
  };
  // The first call of `finishAccepted` fails as for a computer that hasn't answered; later calls
  // give a code, so the older request can finish while the question is open.
  const trust = new DeviceTrust({
    createTransport: () => transport,
    store: {
      account_reset_status: none,
      restore_pending: none,
      transfer_pending: async () => ({ pending: null, restored: null }),
    },
    realtime: { on() {}, off() {} },
    platform: { showNotification: vi.fn(), onCloseRequested: () => () => {} },
    signals: { isOnline: () => true, isHidden: () => false },
    quiet: async () => {},
    historyChanged() {},
  } as unknown as DeviceTrustServices);
  const security = { trust, blockingDialogs: createStore(() => 0) } as unknown as Security;
  const stop = trust.start();
  render(
    <SecurityContext value={security}>
      <IncomingRequestDialog />
      <TransferCodeDialog />
    </SecurityContext>,
  );
  await vi.advanceTimersByTimeAsync(100);
  // Its code may have been shown first.
  if (trust.state.getState().transferCode) trust.closeTransferCode();
  await vi.advanceTimersByTimeAsync(500);
  const question = () => screen.queryByLabelText('Код подключения с нового устройства');
  expect(question()).toBeTruthy();
  // Leaves time for later work on the older request, which the question has to outlast.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(question()).toBeTruthy();
  expect(trust.state.getState().transferNote).toBe('');
  stop();
});

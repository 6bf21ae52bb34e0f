/*
 * Checks what a ChatProtection shows after a comparison is saved, loses its response or is
 * overtaken by new keys. The service calls are mocks, quiet resolves at once, and the listener
 * given to onContactsChanged is kept so that a test can report a change itself. Each test starts
 * from one loaded contact, gives a mock another answer and then reads the store.
 */
import { ChatWaitingError, enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { verificationBinding } from '../e2ee/contact-code-status';
import type { ContactState } from '../e2ee/groups/rosters';
import { ChatProtection } from './chat-protection';

/**
 * Each call builds a new object, so a tick for one boris() matches another only through the value
 * of its binding.
 */
const boris = (fields: Partial<ContactState> = {}) =>
  ({ targetUserId: 'boris', status: 'unverified', payload: 'keys', revision: 0, ...fields }) as ContactState;

const contactStates = vi.fn(async () => [boris()]);
const verifyContact = vi.fn();
let protection: ChatProtection;
let contactsChanged = () => {};
let stop = () => {};

beforeEach(async () => {
  contactStates.mockReset().mockResolvedValue([boris()]);
  verifyContact.mockReset().mockResolvedValue(undefined);
  protection = new ChatProtection({
    chatId: 'chat',
    protectedChats: { contactStates, verifyContact, approveGroupReset: vi.fn(), continueUnverified: vi.fn() },
    signals: { isHidden: () => false, onReturn: () => () => {} } as never,
    quiet: async () => {},
    onContactsChanged: (listener) => {
      contactsChanged = listener;
      return () => {};
    },
  });
  stop = protection.start();
  // Start does not wait for its first load, so without this line a test could act while that load
  // is still running.
  await vi.waitFor(() => expect(state().loading).toBe(false));
});
afterEach(() => stop());

const state = () => protection.state.getState();

function verify(): Promise<void> {
  // The tick must come first: markVerified does nothing for a contact whose binding is not the
  // compared one.
  protection.compare(verificationBinding(boris()));
  return protection.markVerified(boris());
}

const offline = async () => Promise.reject(new Error('offline'));
const SAVED = 'Сверка кода сохранена для ваших устройств.';
const FAILED = 'Данные могли измениться. Повторите сверку кода.';

it.each([
  ['is saved though the list cannot be read again', undefined, offline, SAVED],
  ['is saved although its response was lost', offline, async () => [boris({ status: 'verified' })], SAVED],
  [
    'has failed when the contact has other keys now',
    offline,
    async () => [boris({ payload: 'new' })],
    FAILED,
  ],
])('a check %s', async (_, save, read, notice) => {
  if (save) verifyContact.mockImplementation(save);
  contactStates.mockImplementation(read);
  await verify();
  expect(state()).toMatchObject({ notice, comparedBinding: '', actionBusy: false, refreshing: false });
  // The device's own work makes the list load again.
  contactsChanged();
  // Refreshing is already true here, because a forced load sets it before its first await; the
  // wait therefore ends with the new load.
  await vi.waitFor(() => expect(state().refreshing).toBe(false));
  expect(state().notice).toBe(notice);
});

it('a tick holds only for the keys that were compared', async () => {
  protection.compare(verificationBinding(boris()));
  contactStates.mockResolvedValue([boris({ status: 'changed', payload: 'new' })]);
  contactsChanged();
  await vi.waitFor(() => expect(state().contacts[0]?.payload).toBe('new'));
  expect(state().comparedBinding).toBe('');
  // The contact now has payload 'new' and no tick, so markVerified returns before it reaches the
  // service.
  await protection.markVerified(state().contacts[0]!);
  expect(verifyContact).not.toHaveBeenCalled();
});

it('whoever waits for a participant without a device is not sent to look at the network', async () => {
  contactStates.mockRejectedValue(new ChatWaitingError(enrollmentParticipantWaiting));
  contactsChanged();
  await vi.waitFor(() => expect(state().loadError).toBe(enrollmentParticipantWaiting));
});

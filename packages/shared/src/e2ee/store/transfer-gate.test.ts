/*
 * Checks which operations `assertTransferReady` refuses while a device is bootstrapping, has not
 * opened its transfer or is still resetting its account. Each case spreads one partial state over
 * a minimal record, so a refusal can come from that state alone.
 */
import { expect, test } from 'vitest';
import type { CryptoRecord } from '../crypto-record';
import { assertTransferReady } from './transfer-gate';

const record: CryptoRecord = { id: 'id', publicKey: 'key', state: '' };
const bootstrapping = { ownBootstrap: {} } as Partial<CryptoRecord>;
const transferring = { transferPending: {} } as Partial<CryptoRecord>;
const resetting = { accountReset: { body: {} } } as Partial<CryptoRecord>;
const CONFIRM = 'SECURITY_TRANSFER_CONFIRMATION_REQUIRED';
const BOOTSTRAP = 'SECURITY_BOOTSTRAP_PENDING';
const RESET = 'SECURITY_ACCOUNT_RESET_RESUMING';

// A null text means that the operation must pass. `deferred_ack` gives the transfer code even
// while bootstrapping, because the gate tests for it before the bootstrap check. With
// `restoredTransfer` set, the transfer counts as opened although `transferPending` is still there.
test.each([
  [bootstrapping, 'contact_observe', null],
  [bootstrapping, 'contact_observe_all', null],
  [bootstrapping, 'contact_view', BOOTSTRAP],
  [bootstrapping, 'recovery_init', BOOTSTRAP],
  [bootstrapping, 'recovery_status', null],
  [bootstrapping, 'get_history', BOOTSTRAP],
  [bootstrapping, 'device_proof', null],
  [bootstrapping, 'chat_partners', null],
  [bootstrapping, 'deferred_ack', CONFIRM],
  [transferring, 'contact_observe', CONFIRM],
  [transferring, 'contact_observe_all', CONFIRM],
  [transferring, 'get_trust', null],
  [transferring, 'get_history', CONFIRM],
  [transferring, 'transfer_open', null],
  [{ ...transferring, restoredTransfer: 'id' }, 'get_history', null],
  [resetting, 'save_initial_send', RESET],
  [resetting, 'get_history', null],
])('while %o, %s gives %s', (fields, op, text) => {
  const check = () => assertTransferReady({ ...record, ...fields }, op, {});
  if (text) expect(check).toThrow(text);
  else check();
});

test('an account reset lets the messages between the own devices through', () => {
  // Only `payload.kind` differs between the calls, so the result depends on it and not on the
  // operation.
  const check = (kind: string) =>
    assertTransferReady({ ...record, ...resetting }, 'prepare_send', { payload: { kind } });
  check('draft');
  check('contact-trust');
  expect(() => check('message')).toThrow(RESET);
});

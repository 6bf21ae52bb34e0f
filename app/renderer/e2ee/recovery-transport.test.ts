/*
 * Drives a RecoveryTransport whose crypto operations and service requests are both mocks, so each
 * case decides what the device's own store and the service claim. The tests check the transport's
 * result and, where the order or absence of a step matters, the names of the crypto operations it
 * invoked. Setup rebuilds the transport and resets both mocks before each case.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { RecoveryTransport } from './recovery-transport';
import { pageServices, type ServiceAnswer, type TransportServices } from './transport-services';

const digest = 'a'.repeat(64);
const restored = crypto.randomUUID();
const invokeCrypto = vi.fn<(userId: string, op: string) => Promise<ServiceAnswer>>();
const fetch = vi.fn<TransportServices['fetch']>();
let transport: RecoveryTransport;

const operations = () => invokeCrypto.mock.calls.map(([, op]) => op);

beforeEach(() => {
  const answers: Record<string, ServiceAnswer> = {
    transfer_pending: { pending: null, restored },
    qr_invitation_progress: { requestId: restored },
  };
  // The reset also drops an implementation that an earlier test put in. Operations missing from
  // the table get the default answer.
  invokeCrypto.mockReset().mockImplementation(async (_, op) => answers[op] ?? { id: 'own', signature: '' });
  fetch.mockReset();
  const runtime = { capabilities: { kind: 'electron' }, getToken: () => 'token', invokeCrypto };
  // A new scope object for each test: work shared by scope, as in recoveryFlights, then can't
  // carry over from the test before.
  const services = { ...pageServices, fetch, scope: {} };
  transport = new RecoveryTransport(runtime, 'anna', 'https://api.example', services);
});

// The first would make the signature one of an "add" event for a device of the service's choice.
test.each([
  ['version', { version: '5\nadd\nforged' }],
  ['last event', { events: [{ eventHash: `key\n${digest}` }] }],
])('nothing is signed for a roster with line breaks in its %s', async (_, falsehood) => {
  const roster = {
    version: 1,
    events: [{ eventHash: digest }],
    devices: [{ id: 'lost', status: 'active', credentialPublicKey: 'key' }],
  };
  // Built anew for each request, because a response body can be read only once. The falsehood is
  // spread last and so replaces the good field.
  fetch.mockImplementation(async () => Response.json({ ...roster, ...falsehood }));
  await expect(transport.revokeDevice('lost')).rejects.toThrow('SECURITY_ROSTER_CHAIN');
  // The rejection alone would not show that no signature had been made before it.
  expect(operations()).not.toContain('sign');
});

test.each([
  ['has given it up', () => Response.json({ id: restored, status: 'expired' })],
  ['no longer knows it', () => Response.json({ message: 'Transfer not found' }, { status: 404 })],
])('a transfer whose history has come is over though the service %s', async (_, answer) => {
  fetch.mockImplementation(async () => answer());
  expect(await transport.consumeTransfer()).toEqual({ completed: true });
  expect(operations()).toContain('transfer_complete');
  // The mocked store still names the same request here, so the false comes about with that entry
  // in place.
  expect(await transport.qrCompletion()).toBe(false);
});

/**
 * The first four groups after the prefix, in lower case, equal the set id in the first case below;
 * the second case answers with a different id.
 */
const emergencyCode =
  'NADRI2-8E81829A-AD7D4039-8757BE18-5CF2AB4D-EDC8C1B6-8CC04002-92E598C0-4751DEDF-C3A73AE9-79867E74-D61AAB98-A4B57FAC-7A24C2BC-CB2EF048-E5465D19-89B5CD1B-1DE85CFB';

test.each([
  [
    'the list that is in force',
    async () => Response.json({ set: { id: '8e81829a-ad7d-4039-8757-be185cf2ab4d' } }),
    true,
  ],
  [
    'nothing once another device has made a new list',
    async () => Response.json({ set: { id: restored } }),
    false,
  ],
  [
    'the own copy without a connection',
    async () => {
      // A real fetch also rejects with a TypeError when the network fails, as opposed to resolving
      // with an error status.
      throw new TypeError('fetch failed');
    },
    true,
  ],
])('the emergency codes are %s', async (_, answer, areShown) => {
  // Taken before the replacement, so that all other operations keep their default answers; looked
  // up inside the new function, it would find that function itself and recurse.
  const invoke = invokeCrypto.getMockImplementation()!;
  invokeCrypto.mockImplementation(async (userId, op) =>
    op === 'emergency_codes' ? { codes: [emergencyCode] } : invoke(userId, op),
  );
  fetch.mockImplementation(answer);
  expect(await transport.emergencyCodes()).toMatchObject({ codes: areShown ? [emergencyCode] : null });
});

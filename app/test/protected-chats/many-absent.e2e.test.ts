/*
 * Posts one message with a link preview in a group whose members are absent and measures what the
 * event holds for them. `Posting` is the real class; what it works with are small objects written
 * here, and the policy's `post` catches the event instead of sending it. Each absent account has
 * one device with a signed key for deferred history, so accounts, devices and expected copies can
 * be counted alike.
 */
import { generateKeyPairSync } from 'node:crypto';
import { type DeferredEnvelope, recoveryDeviceCertificateText } from '@nadri/shared/e2ee/deferred-history';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import { rawPublicKey, signText, TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { expect, test } from 'vitest';
import { Posting } from '../../renderer/e2ee/groups/posting';

const author = new TestAccount();
const authorDeviceId = author.add();
const publicKey = rawPublicKey(generateKeyPairSync('x25519').privateKey);

/** Somebody who is still to come in. */
function absent() {
  const account = new TestAccount();
  const deviceId = account.add();
  // The signature binds the key to this account and device; it is made with the device's own key
  // over the certificate text.
  const text = recoveryDeviceCertificateText(account.userId, deviceId, publicKey);
  const deferredHistoryKey = { publicKey, signature: signText(account.keyOf(deviceId), text) };
  Object.assign(account.device(deviceId), { deferredHistoryKey });
  return { ...account.roster, canRead: true };
}

interface PostedEvent {
  deferredEnvelopes: DeferredEnvelope[];
}

/** On a desktop each of them starts a process. */
let signatureRequests = 0;

/** Posts a message in a group in which these are absent. */
async function post(rosters: ReturnType<typeof absent>[], payload: object): Promise<PostedEvent> {
  const deviceIds = rosters.flatMap(({ devices }) => devices.map(({ id }) => id));
  // Takes a list of texts and answers with signatures in the same order, so many copies can share
  // one request.
  const sign = async ({ bytes }: { bytes: string[] }) => {
    signatureRequests++;
    // Each request takes 50 ms; 256 of them one after another would take 12.8 seconds.
    await new Promise((resolve) => setTimeout(resolve, 50));
    const signOne = (text: string) =>
      signText(author.keyOf(authorDeviceId), Buffer.from(text, 'base64').toString());
    return { signatures: bytes.map(signOne) };
  };
  const store = {
    outbox_list: async () => ({ items: [] }),
    deferred_send_read: async () => ({}),
    deferred_send_bind: async (send: object) => send,
    sign,
  };
  const state = {
    ...{ groupId: 'group', generation: 1, epoch: 1, sequence: 4 },
    ...{ membershipPolicy: DEFERRED_HISTORY_POLICY, deferredHistoryDeviceIds: deviceIds },
  };
  const allowed = Object.fromEntries(deviceIds.map((id) => [id, []]));
  let posted: PostedEvent | undefined;
  const policy = {
    post: async (...[, , , event]: [string, string, string, PostedEvent]) => {
      posted = event;
    },
  };
  const posting = new Posting(
    {
      userId: author.userId,
      identity: async () => ({ id: authorDeviceId }),
      store,
      withFittingAnswers: (_: string, step: () => unknown) => step(),
    } as never,
    { requireGroupState: async () => state } as never,
    {
      assertContactSend: async () => {},
      groupDevices: async () => ({ rosters, allowed, undecided: new Set() }),
    } as never,
    policy as never,
    {} as never,
  );
  // Sequence 4 and epoch 1 agree with `state` above, so the message is written for the group as it
  // stands.
  const place = { chatId: 'chat', expectedSequence: 4, expectedEpoch: 1 };
  await posting.post(
    { ...place, messageId: 'm', clientEventId: 'e', bytes: 'AAAA', payload } as never,
    false,
  );
  return posted!;
}

test.each([
  [10, 10, 'with its picture'],
  [80, 80, 'without its picture'],
  [300, 256, 'without its picture'],
])('of %i absent devices %i get a copy of a link, %s', async (count, copies, how) => {
  const rosters = Array.from({ length: count }, absent);
  // The picture costs 170,000 characters in each copy: 10 copies make 1.7 million, but 80 make
  // 13.6 million even before encryption adds to them, close to the limit of 16,777,216 below.
  const imageUrl = `data:image/png;base64,${'A'.repeat(170_000)}`;
  const linkPreview = { url: 'https://example.com/', domain: 'example.com', title: 'Закат', imageUrl };
  signatureRequests = 0;
  const event = await post(rosters, { kind: 'message', textSource: linkPreview.url, linkPreview });
  // Copies go to the first devices in roster order: of 300, the last 44 get none.
  expect(event.deferredEnvelopes.map(({ recipientUserId }) => recipientUserId)).toEqual(
    rosters.slice(0, copies).map(({ userId }) => userId),
  );
  expect(event.deferredEnvelopes[0]!.ciphertext.length > 170_000).toBe(how === 'with its picture');
  // Fewer requests than copies means that signatures are asked for in batches.
  expect(signatureRequests).toBeLessThan(copies);
  // The service takes no more.
  expect(JSON.stringify(event).length).toBeLessThan(16 * 1024 * 1024);
});

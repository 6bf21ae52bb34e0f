/*
 * Runs a real service and plays both sides of two flows against it: handing the history to a new
 * device, and signing in with a code that another device approves. Before each test a new account
 * is registered with `trusted` as its first device, and `computer` signs in to the same account as
 * a second session without a device of its own. Many steps are sent twice on purpose, because a
 * client whose answer was lost repeats its request. The service is shared by all tests, so they
 * rely on new accounts and ids to stay apart.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import {
  transferApprovalText,
  transferChunkDownloadText,
  transferDownloadText,
} from '@nadri/shared/e2ee/device-trust-texts';
import { encodeJson, sha, unb64 } from '@nadri/shared/e2ee/encoding';
import { ephemeral } from '@nadri/shared/e2ee/recovery-crypto';
import { signText } from '@nadri/shared/e2ee/roster-fixture';
import { sealTransfer, transferText } from '@nadri/shared/e2ee/transfer-package';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { CryptoDevice, opaque } from '../testing/crypto-device';

let service: LocalService;
let trusted: CryptoDevice;
let computer: TestClient;

beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.close());
beforeEach(async () => {
  trusted = await CryptoDevice.first(await TestClient.register(service.origin));
  computer = await new TestClient(service.origin, trusted.client.email).login();
});

describe('device transfer', () => {
  it('asks, is accepted and brings the history, each step as often as its answer is lost', async () => {
    await Promise.all([trusted.client.connect(), computer.connect()]);
    // Uses the computer's session but isn't in the account's roster yet; accepting the transfer is
    // what admits it.
    const fresh = new CryptoDevice(computer);
    const wanted = fresh.transferRequest();
    // The self-signature is for the service alone and must not come back in the answer.
    const { selfSignature: _, ...fields } = wanted;
    const asked = await computer.post('/crypto/transfers', wanted);
    expect(asked.body).toEqual({ ...fields, userId: computer.id, status: 'pending', version: 1 });
    // The same request again gives the same transfer, not a second one.
    expect((await computer.post('/crypto/transfers', wanted)).body).toEqual(asked.body);
    // The event carries no details, so the receiver has to fetch the list. That none is left
    // afterwards shows the repeated request wasn't announced again, and the session that asked
    // isn't told either.
    expect(await trusted.client.next('crypto:device-transfer')).toEqual({});
    expect(await trusted.client.count('crypto:device-transfer')).toBe(0);
    expect(await computer.count('crypto:device-transfer')).toBe(0);
    expect((await trusted.get('/crypto/transfers')).body).toEqual([asked.body]);

    const path = `/crypto/transfers/${wanted.id}`;
    const decision = await trusted.acceptance(fresh);
    // Tried before the real decision, which shows that a refused signature leaves the transfer
    // pending.
    expect((await trusted.post(`${path}/decision`, { ...decision, signature: opaque(64) })).status).toBe(400);
    const decide = () => trusted.post(`${path}/decision`, decision);
    // Two equal decisions race for the same roster position. Both must succeed with the same
    // answer, which is the case `Rosters.append` handles by comparing hashes.
    const [accepted, atOnce] = await Promise.all([decide(), decide()]);
    expect(accepted.body).toMatchObject({ status: 'accepted', version: 2, authorizerDeviceId: trusted.id });
    for (const repeated of [atOnce, await decide()]) expect(repeated.body).toEqual(accepted.body);
    await fresh.settle(1);

    const binding = transferText(computer.id, wanted);
    const chunks: string[] = [];
    const pair = await ephemeral();
    const offer = await sealTransfer(
      computer.id,
      wanted.id,
      pair.publicKey,
      binding,
      { text: 'История' },
      {
        // Collects the sealed chunks instead of uploading them, so the test can choose when each
        // one arrives.
        put: async (_id, _chunk, bytes) => {
          chunks.push(Buffer.from(bytes).toString('base64'));
        },
      },
    );
    const ciphertext = encodeJson({
      formatVersion: 1,
      authorizerDeviceId: trusted.id,
      payload: offer.ciphertext,
      signature: opaque(64),
    });
    const envelope = { ciphertext, digest: await sha(unb64(ciphertext)) };
    // Refused because the archive that this envelope belongs to hasn't been uploaded.
    expect((await trusted.put(`${path}/envelope`, envelope)).status).toBe(400);
    const archive = { purpose: 'transfer', ...envelope };
    // The receiving device can't supply the archive; that is up to the one that accepted.
    expect((await fresh.post('/crypto/archives', archive)).status).toBe(409);
    expect((await trusted.post('/crypto/archives', archive)).body.archiveId).toBe(wanted.id);
    const chunkPath = `/crypto/archives/${wanted.id}/chunks/0`;
    await trusted.put(chunkPath, { ciphertext: chunks[0] });
    // The same envelope that got 400 above is taken once the archive and its chunk are there, and
    // taken again when repeated.
    expect((await trusted.put(`${path}/envelope`, envelope)).status).toBe(200);
    expect((await trusted.put(`${path}/envelope`, envelope)).status).toBe(200);
    expect((await computer.get(path)).body.envelopeDigest).toBe(envelope.digest);

    const nonce = randomBytes(16).toString('hex');
    const timestamp = Date.now();
    // Signs with the new device's key unless another one is given.
    const signed = (text: string, key = fresh.key) => ({ nonce, timestamp, signature: signText(key, text) });
    const download = transferDownloadText(computer.id, wanted.id, nonce, timestamp);
    // Both devices belong to the account, yet only the one that asked may download. The next
    // request succeeds with the same nonce, so a refused attempt doesn't use it up.
    expect((await computer.post(`${path}/download`, signed(download, trusted.key))).status).toBe(400);
    expect((await computer.post(`${path}/download`, signed(download))).body).toEqual({ ciphertext });
    // The chunk has a text of its own, with its index, so the signature for the envelope wouldn't
    // fit here.
    const chunkText = transferChunkDownloadText(computer.id, wanted.id, 0, nonce, timestamp);
    const chunk = await computer.post(`${chunkPath}/download`, signed(chunkText));
    expect(chunk.body).toMatchObject({ index: 0, ciphertext: chunks[0] });
    // A session alone isn't enough for a chunk: without the signed request it looks as if it
    // didn't exist.
    expect((await computer.get(chunkPath)).status).toBe(404);

    // Only the receiver can tell that the history has arrived. It may say so twice, and the
    // transfer then disappears from the list of open ones.
    expect((await trusted.post(`${path}/complete`)).status).toBe(404);
    expect((await fresh.post(`${path}/complete`)).status).toBe(200);
    expect((await fresh.post(`${path}/complete`)).status).toBe(200);
    expect((await computer.get(path)).body.status).toBe('completed');
    expect((await trusted.get('/crypto/transfers')).body).toEqual([]);
    trusted.client.disconnect();
    computer.disconnect();
  });

  // The sibling is in the roster already, so accepting needs no new event. A signature over the
  // approval text takes its place, and the roster's version must be the same afterwards.
  it('gives an active device its history again without another roster event', async () => {
    const sibling = await trusted.admitSibling(computer);
    const before = (await trusted.roster()).version;
    const wanted = sibling.transferRequest();
    await computer.post('/crypto/transfers', wanted);
    const path = `/crypto/transfers/${wanted.id}/decision`;
    const text = transferApprovalText(computer.id, trusted.id, wanted, 'accepted', 1);
    // Names the version after the present one although no event is added; the last line of the
    // test shows the roster didn't move.
    const decision = { decision: 'accepted', version: 1, rosterVersion: before + 1 };
    expect((await trusted.post(path, { ...decision, approvalSignature: opaque(64) })).status).toBe(400);
    const approvalSignature = signText(trusted.key, text);
    expect((await trusted.post(path, { ...decision, approvalSignature })).body.status).toBe('accepted');
    expect((await trusted.roster()).version).toBe(before);
  });

  it('brings no history to a device that has been revoked since', async () => {
    const fresh = new CryptoDevice(computer);
    const wanted = fresh.transferRequest();
    await computer.post('/crypto/transfers', wanted);
    const path = `/crypto/transfers/${wanted.id}`;
    const decision = await trusted.acceptance(fresh);
    expect((await trusted.post(`${path}/decision`, decision)).status).toBe(200);
    const ciphertext = encodeJson({ payload: encodeJson({ formatVersion: 2 }) });
    const envelope = { ciphertext, digest: await sha(unb64(ciphertext)) };
    // No archive is uploaded in this test, and this envelope is accepted without one.
    expect((await trusted.put(`${path}/envelope`, envelope)).status).toBe(200);
    const download = () => {
      // A new nonce for each call, so the second download can only fail because of the revocation
      // and not as a repetition.
      const [nonce, timestamp] = [randomBytes(16).toString('hex'), Date.now()];
      const text = transferDownloadText(computer.id, wanted.id, nonce, timestamp);
      return computer.post(`${path}/download`, { nonce, timestamp, signature: signText(fresh.key, text) });
    };
    expect((await download()).status).toBe(200);
    expect((await trusted.revoke(fresh)).status).toBe(200);
    // The same call worked just before; the envelope is still stored, but the device has lost its
    // right to it.
    expect((await download()).status).toBe(403);
  });

  it('refuses requests that live too long or belong to others', async () => {
    const fresh = new CryptoDevice(computer);
    // Eleven minutes from now is more than the service allows a request to live.
    const late = fresh.transferRequest(new Date(Date.now() + 11 * 60_000).toISOString());
    expect(await computer.post('/crypto/transfers', late)).toMatchObject({
      status: 400,
      body: { message: 'Invalid transfer TTL' },
    });
    const stranger = await TestClient.register(service.origin);
    const wanted = fresh.transferRequest();
    // The request was made for the computer's account, so another account's session can't hand it
    // in.
    expect((await stranger.post('/crypto/transfers', wanted)).status).toBe(400);
    await computer.post('/crypto/transfers', wanted);
    // Answered like an unknown id, so a stranger doesn't learn that the transfer exists.
    expect((await stranger.get(`/crypto/transfers/${wanted.id}`)).status).toBe(404);
    const decline = { decision: 'declined', version: 1, rosterVersion: 2 };
    const path = `/crypto/transfers/${wanted.id}/decision`;
    // Declining needs no signature, since it admits nobody. It is final: accepting afterwards is a
    // conflict.
    expect((await trusted.post(path, decline)).body.status).toBe('declined');
    expect((await trusted.post(path, { ...decline, decision: 'accepted' })).status).toBe(409);
  });
});

// The code's id can be seen by anyone who looks at the screen. The random binding is known only to
// the page that asked, and it has to come with each later request of that page.
describe('signing in with a code', () => {
  const headers = {
    'X-Nadri-Platform': 'desktop',
    'X-Nadri-QR-Binding': randomBytes(32).toString('base64url'),
  };
  // Makes a new client for each call, so no session or cookie carries over and the headers alone
  // connect the requests.
  const post = (action: string, body: object, extra: Record<string, string> = headers) =>
    new TestClient(service.origin).post(`/crypto/qr-login/${action}`, body, extra);

  it('gives one session to the page that asked, and to nobody who has only seen the code', async () => {
    const { body: created } = await post('create', { publicKey: opaque(65) });
    expect(created).toMatchObject({
      status: 'pending',
      deviceLabel: expect.stringMatching(/^Nadri Desktop/),
    });
    const { id } = created;
    const thief = { 'X-Nadri-QR-Binding': randomBytes(32).toString('base64url') };
    // A wrong binding and a missing one get the same answer as an unknown id.
    expect((await post('poll', { id }, thief)).status).toBe(404);
    expect((await post('poll', { id }, {})).status).toBe(404);
    // With the right binding the request is found, but nobody has approved it yet.
    expect((await post('consume', { id })).status).toBe(409);

    const phone = '/crypto/qr-login';
    const inspected = (await trusted.client.post(`${phone}/inspect`, { id })).body;
    expect(inspected).toEqual({ ...created, confirmedByThisSession: false });
    const accept = { id, accept: true, ciphertext: opaque(100) };
    // Approving takes a device's proof. The plain session is refused, while `trusted.post` adds
    // the proof and may repeat the approval.
    expect((await trusted.client.post(`${phone}/decision`, accept)).status).toBe(401);
    expect((await trusted.post(`${phone}/decision`, accept)).status).toBe(200);
    expect((await trusted.post(`${phone}/decision`, accept)).status).toBe(200);
    expect((await trusted.client.post(`${phone}/inspect`, { id })).body.confirmedByThisSession).toBe(true);
    expect((await post('poll', { id })).body).toEqual({ status: 'approved', ciphertext: accept.ciphertext });

    // The approval changes nothing for somebody without the binding.
    expect((await post('consume', { id }, thief)).status).toBe(404);
    const first = (await post('consume', { id })).body;
    const second = (await post('consume', { id })).body;
    expect(first.userId).toBe(trusted.client.id);
    // Reads the session id from the token's middle part, its payload. The ids are compared because
    // two answers may hold different tokens for one session.
    const sessionOf = ({ accessToken }: { accessToken: string }) =>
      JSON.parse(Buffer.from(accessToken.split('.')[1]!, 'base64url').toString()).sessionId;
    expect(sessionOf(second)).toBe(sessionOf(first));

    const client = new TestClient(service.origin);
    // `useTokens` takes a whole response, so the body is wrapped in one.
    client.useTokens({ status: 200, body: second, headers: new Headers() });
    const fresh = new CryptoDevice(client);
    const wanted = { ...fresh.transferRequest(), qrLoginRequestId: id };
    // Naming the sign-in request in a transfer also requires its binding, even with a valid
    // session.
    expect((await client.post('/crypto/transfers', wanted, thief)).status).toBe(404);
    expect((await client.post('/crypto/transfers', wanted, headers)).body.qrLoginRequestId).toBe(id);
    const decision = await trusted.acceptance(fresh);
    await trusted.post(`/crypto/transfers/${wanted.id}/decision`, decision);
    // The proof is made for this method, path and body; the binding headers are sent next to it.
    const ready = fresh.proof('POST', `${phone}/ready`, { id });
    expect((await client.post(`${phone}/ready`, { id }, { ...ready, ...headers })).status).toBe(200);
    expect((await trusted.client.post(`${phone}/status`, { id })).body).toEqual({ status: 'completed' });
    // Once completed, the sign-in can't be taken back by cancelling.
    expect((await post('cancel', { id })).status).toBe(409);
  });

  it('lets nobody in on the word of a session that has ended', async () => {
    const phone = await CryptoDevice.first(await TestClient.register(service.origin));
    const { id } = (await post('create', { publicKey: opaque(65) })).body;
    const accept = { id, accept: true, ciphertext: opaque(100) };
    expect((await phone.post('/crypto/qr-login/decision', accept)).status).toBe(200);
    // Ends the approving session between the approval and its use. The approval is then worth
    // nothing, although it was valid when given.
    await phone.client.post('/auth/logout-all');
    expect((await post('consume', { id })).status).toBe(409);
  });

  it('gives a browser its session in a cookie', async () => {
    const browser = new TestClient(service.origin);
    // Sends no binding header: a browser gets its binding as a cookie and returns it when it
    // consumes the request.
    const created = await browser.post('/crypto/qr-login/create', { publicKey: opaque(65) });
    const { id } = created.body;
    await trusted.post('/crypto/qr-login/decision', { id, accept: true, ciphertext: opaque(100) });
    // Keeps only the name and value of the cookie, without attributes such as its path, as a
    // browser would send it.
    const cookieOf = ({ headers }: { headers: Headers }) => headers.get('set-cookie')?.split(';')[0] ?? '';
    const session = await browser.post('/crypto/qr-login/consume', { id }, { Cookie: cookieOf(created) });
    // The refresh token in the body is empty for a browser, and the refresh below works with the
    // cookie alone.
    expect(session.body).toMatchObject({ userId: trusted.client.id, refreshToken: '' });
    const refresh = { Cookie: cookieOf(session), Origin: service.origin, 'X-Nadri-Platform': 'web' };
    expect((await browser.post('/auth/refresh', {}, refresh)).status).toBe(200);
  });

  it('takes the session back when the page is left, and shows history requests to their account alone', async () => {
    const { id } = (await post('create', { publicKey: opaque(65) })).body;
    const accept = { id, accept: true, ciphertext: opaque(100) };
    await trusted.post('/crypto/qr-login/decision', accept);
    const client = new TestClient(service.origin);
    client.useTokens(await post('consume', { id }));
    // The session has been handed out but the sign-in isn't completed, so cancelling still ends
    // that session.
    await post('cancel', { id });
    expect((await client.get('/auth/me')).status).toBe(401);

    const path = '/crypto/qr-login/create-history';
    // Asked from a signed-in session, so the request is tied to that account from the start and
    // others can't inspect it.
    const history = (await computer.post(path, { publicKey: opaque(65) }, headers)).body;
    expect(history.targetUserId).toBe(computer.id);
    const stranger = await TestClient.register(service.origin);
    expect((await stranger.post('/crypto/qr-login/inspect', { id: history.id })).status).toBe(404);
    const decline = { id: history.id, accept: false, ciphertext: '' };
    // Declining works with the plain session, unlike the approval that got 401 without a proof.
    expect((await trusted.client.post('/crypto/qr-login/decision', decline)).status).toBe(200);
    const poll = { id: history.id };
    expect((await computer.post('/crypto/qr-login/poll-history', poll, headers)).body).toEqual({
      status: 'declined',
    });
    expect((await post('poll', { id: randomUUID() })).status).toBe(404);
  });
});

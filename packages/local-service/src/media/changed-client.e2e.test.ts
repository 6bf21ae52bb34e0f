/*
 * Checks how the media server and voice channels treat clients that depart from the usual
 * behaviour: a broken frame, an altered session answer, tracks outside the permission, and a token
 * used after a ban. The tests speak the signalling protocol directly over sockets, since a regular
 * client library would not send such messages. They share one running service, so each also
 * depends on the earlier ones leaving it alive.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import {
  AddTrackRequest,
  SessionDescription,
  SignalRequest,
  SignalResponse,
  TrackSource,
  TrackType,
} from '@livekit/protocol';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { WebSocket } from 'ws';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';

let running: LocalService;
beforeAll(async () => {
  running = await startTestService();
});
afterAll(() => running.close());

/**
 * The grant covers the camera alone, which the sound test relies on. Extra parameters must begin
 * with &, because the token already follows the question mark.
 */
const address = (query = '') => {
  const grant = { room: 'room', identity: 'anna', name: 'Анна', sources: ['camera'] as const };
  return `/rtc?access_token=${running.service.media.token(grant)}${query}`;
};

it('survives a socket that breaks the protocol at once', async () => {
  const { port } = new URL(running.origin);
  // A plain TCP socket, because a WebSocket library would mask the frame correctly.
  const socket = connect(Number(port), '127.0.0.1');
  const headers = [
    `GET ${address('&reconnect=1&sid=PA_unknown')} HTTP/1.1`,
    'Host: localhost',
    'Connection: Upgrade',
    'Upgrade: websocket',
    'Sec-WebSocket-Version: 13',
    'Sec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==',
  ];
  // The bad frame follows without waiting for the upgrade answer, so it can arrive together with
  // the request. Its second byte, 0x01, announces one byte of data with the mask bit unset.
  socket.write(`${headers.join('\r\n')}\r\n\r\n`);
  // Clients have to mask their frames.
  socket.write(Buffer.from([0x82, 0x01, 0x00]));
  // Incoming data has to be consumed, or the socket would not reach its end and the wait for the
  // close would hang.
  socket.resume();
  await once(socket, 'close');
  // A normal request with a valid token still succeeds, so the broken socket did not take the
  // service down.
  expect((await fetch(`${running.origin}${address().replace('?', '/validate?')}`)).status).toBe(200);
});

it('gives its addresses only to a client whose certificate it knows', async () => {
  const socket = new WebSocket(running.origin.replace('http', 'ws') + address());
  const candidates: string[] = [];
  const offer = await new Promise<SessionDescription>((resolve) => {
    socket.on('message', (data: Buffer) => {
      const { message } = SignalResponse.fromBinary(data);
      if (message.case === 'offer') resolve(message.value);
      if (message.case === 'trickle') candidates.push(JSON.parse(message.value.candidateInit).candidate);
    });
  });
  expect(offer.sdp).not.toContain('candidate');
  expect(candidates).toEqual([]);
  // Turns the server's own offer into an answer. An answer has to choose a role, so "actpass"
  // becomes "active", and the new name fragment sets it apart from the offer.
  const sdp = offer.sdp.replace(/ice-ufrag:.*/, 'ice-ufrag:anna').replace('actpass', 'active');
  const value = new SessionDescription({ type: 'answer', id: offer.id, sdp });
  socket.send(new SignalRequest({ message: { case: 'answer', value } }).toBinary());
  // Candidates arrive in separate messages after the answer, so the check repeats until one
  // appears.
  await expect.poll(() => candidates).toContainEqual(expect.stringMatching(/^candidate:.* typ host/));
  socket.terminate();
});

it('accepts no sound from somebody who may only show a camera', async () => {
  const socket = new WebSocket(running.origin.replace('http', 'ws') + address());
  await once(socket, 'open');
  const published = new Promise<string>((resolve) => {
    socket.on('message', (data: Buffer) => {
      const { message } = SignalResponse.fromBinary(data);
      if (message.case === 'trackPublished') resolve(message.value.cid);
    });
  });
  const publish = (cid: string, source: TrackSource, type: TrackType) => {
    const value = new AddTrackRequest({ cid, source, type });
    socket.send(new SignalRequest({ message: { case: 'addTrack', value } }).toBinary());
  };
  // The two forbidden tracks go first. The promise keeps the first confirmation, so an accepted
  // sound track would show up there instead of the camera.
  publish('microphone', TrackSource.MICROPHONE, TrackType.AUDIO);
  publish('sound of the camera', TrackSource.CAMERA, TrackType.AUDIO);
  publish('camera', TrackSource.CAMERA, TrackType.VIDEO);
  expect(await published).toBe('camera');
  socket.terminate();
});

it('tells nobody about a voice channel who may no longer enter it', async () => {
  const anna = await TestClient.register(running.origin, 'Анна');
  const boris = await TestClient.register(running.origin, 'Борис');
  const { community } = (await anna.post('/communities', { name: 'Клуб' })).body;
  const { invite } = (await anna.post(`/communities/${community.id}/invites`, {})).body;
  await boris.post(`/invites/${invite.token}/accept`);
  const voice = community.channels.find(({ type }: { type: string }) => type === 'voice');
  const { participantToken } = (await boris.post(`/community-voice/channels/${voice.id}/voice/access`)).body;
  const open = () =>
    new WebSocket(`${running.origin.replace('http', 'ws')}/rtc?access_token=${participantToken}`);

  // The first message shows that Boris was let in before the ban.
  const waiting = open();
  await once(waiting, 'message');
  // Listens before the ban is sent, since the socket may close before that request returns.
  const isClosed = once(waiting, 'close');
  await anna.put(`/communities/${community.id}/bans/${boris.id}`, { reason: null, expiresAt: null });
  await isClosed;
  // The same token is used again, so the refusal comes from the ban and not from a different
  // token.
  const [refusal] = await once(open(), 'error');
  expect(String(refusal)).toContain('401');
});

/*
 * Exercises voice channels from the outside, through sockets and HTTP requests to a running
 * service, with media rooms that the tests control. One service and three connected users last for
 * the whole run, while a new community with two voice channels and a moderator role is set up
 * before each test. Tests act as one client and then wait for what it or another client receives,
 * so the lists of received events are shared state that has to be emptied in between. Some steps
 * reach into the service directly where no client could cause the situation or observe it.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { LocalService } from '../index';
import type { MediaParticipant, MediaSource } from '../media/media-rooms';
import { startTestService, TestClient } from '../testing/client';
import { TestMediaRooms } from '../testing/media-rooms';

/**
 * Created apart from the service, so tests can connect and publish as a client's media side would,
 * and a restarted service can get the same rooms.
 */
const media = new TestMediaRooms();
/**
 * Outlives a single service: the restart test opens the same folder again to find the stored
 * mutes.
 */
const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
/**
 * Replaced by the restart test, so helpers read it at the time of the call.
 */
let service: LocalService;
/** The owner. */
let anna: TestClient;
/** Moderates voice channels. */
let boris: TestClient;
/**
 * Has no role of her own, which makes her the one whom moderation and permission rules act on.
 */
let vera: TestClient;
let path: string;
let lobby: string;
let hall: string;

beforeAll(async () => {
  service = await startTestService({ media, dataFolder });
  [anna, boris, vera] = (await Promise.all(
    ['Анна', 'Борис', 'Вера'].map((name) => TestClient.register(service.origin, name)),
  )) as [TestClient, TestClient, TestClient];
  await Promise.all([anna, boris, vera].map((client) => client.connect()));
});
afterAll(async () => {
  for (const client of [anna, boris, vera]) client.disconnect();
  // The service works in the data folder, so it is closed before the folder is deleted.
  await service.close();
  rmSync(dataFolder, { recursive: true });
});
beforeEach(async () => {
  const { community } = (await anna.post('/communities', { name: 'Клуб', description: null })).body;
  path = `/communities/${community.id}`;
  // A new community already has this voice channel at index 1. The hall is added as a second one,
  // because moves need a destination.
  lobby = community.channels[1].id;
  const fields = { name: 'Зал', type: 'voice', categoryId: null };
  hall = (await anna.post(`${path}/channels`, fields)).body.channel.id;
  const { invite } = (await anna.post(`${path}/invites`, {})).body;
  // They join one after the other, and a test below expects Vera at index 2 of the member list.
  for (const client of [boris, vera]) await client.post(`/invites/${invite.token}/accept`);
  // MOVE_MEMBERS covers moving, listing destinations and disconnecting.
  const permissions = ['MUTE_MEMBERS', 'MOVE_MEMBERS'];
  const { role } = (await anna.post(`${path}/roles`, { name: 'Звук', color: '#336699', permissions })).body;
  await anna.put(`${path}/members/${boris.id}/roles/${role.id}`);
  for (const client of [anna, boris, vera]) {
    await client.count('community:updated');
    // An event left over from the setup could satisfy a wait within the test.
    client.received.length = 0;
  }
});

/**
 * Without a voiceSessionId the service uses the login's session id. Such a session may enter again
 * after a dismissal, whereas a dismissed id of its own is refused.
 */
const enter = async (client: TestClient, channelId: string, options: object = {}) => {
  client.emit('voice:connect', { channelId, ...options });
  return client.next('voice:connect:result');
};
/**
 * Waits for the result with its own request id, so the answer to an earlier action can't be
 * mistaken for this one.
 */
const moderate = async (client: TestClient, action: string, target: TestClient, options: object = {}) => {
  const requestId = randomUUID();
  client.emit(`voice:moderation:${action}`, { requestId, targetUserId: target.id, ...options });
  return client.next('voice:moderation:result', (result) => result['requestId'] === requestId);
};
/**
 * The service announces a channel after each change of a seat, so a wait describes the state it
 * needs instead of taking the next event.
 */
const present = (
  client: TestClient,
  channelId: string,
  fits: (people: Record<string, unknown>[]) => boolean,
) =>
  client.next(
    'voice:participants',
    (event) => event['channelId'] === channelId && fits(event['participants'] as Record<string, unknown>[]),
  );

it('shows changed roles, and who is there to people who join the community', async () => {
  await enter(boris, hall);
  await present(anna, hall, ([first]) => first?.['roleName'] === 'Звук');
  const { roles } = (await anna.get(`${path}/roles`)).body;
  const sound = roles.find(({ name }: { name: string }) => name === 'Звук');
  await anna.delete(`${path}/members/${boris.id}/roles/${sound.id}`);
  await present(anna, hall, ([first]) => !!first && !('roleName' in first));

  await anna.post(`${path}/members/${vera.id}/kick`, {});
  const { invite } = (await anna.post(`${path}/invites`, {})).body;
  // Vera could already see Boris in the hall before she was kicked. Without this line, one of
  // those announcements would satisfy the wait below.
  vera.received.length = 0;
  await vera.post(`/invites/${invite.token}/accept`);
  await present(vera, hall, ([first]) => first?.['userId'] === boris.id);
});

it('shows who is in a voice channel, also while a connection is lost', async () => {
  const voiceSessionId = randomUUID();
  expect(await enter(vera, lobby, { voiceSessionId })).toMatchObject({
    ok: true,
    connection: { channelId: lobby, channelName: 'Голосовой', communityName: 'Клуб', serverMuted: false },
  });
  await present(anna, lobby, ([first]) => first?.['displayName'] === 'Вера');
  vera.emit('voice:state:update', { muted: true, deafened: false });
  await present(anna, lobby, ([first]) => first?.['muted'] === true);
  const { members } = (await anna.get(`${path}/members`)).body;
  // The exact comparison shows that the mute she has just set herself isn't part of the member
  // list; serverMuted is the moderator's.
  expect(members[2].voice).toEqual({ channelId: lobby, serverMuted: false, reconnecting: false });

  vera.disconnect();
  await present(anna, lobby, ([first]) => first?.['reconnecting'] === true);
  await vera.connect();
  // The same voice session in the same channel continues the former seat, so her own mute is still
  // set below although she hasn't sent it again.
  await enter(vera, lobby, { voiceSessionId });
  await present(anna, lobby, ([first]) => first?.['reconnecting'] === false && first['muted'] === true);

  // A new voice session in another channel gives up the seat in the lobby, which is announced
  // there as an empty list.
  expect(await enter(vera, hall, { voiceSessionId: randomUUID() })).toMatchObject({ ok: true });
  await present(anna, lobby, (people) => people.length === 0);
  vera.emit('voice:disconnect', { voiceSessionId });
  await vera.next('voice:disconnect:result', ({ ok }) => ok === true);
  // That was an earlier session, so the present one continues.
  expect(await vera.ask('voice:snapshot')).toMatchObject({ current: { channelId: hall } });
  // Without an id, the request applies to whatever stay this login has.
  vera.emit('voice:disconnect');
  await present(anna, hall, (people) => people.length === 0);
});

it('reads who is in a channel once for all members, who may be thousands', async () => {
  await enter(vera, lobby);
  const reading = vi.spyOn(service.service.people, 'require');
  service.service.voice.update(vera.id, { muted: true });
  // The announcement goes to three connected members, but the one person present is looked up a
  // single time. It is sent synchronously within update(), so there is nothing to wait for.
  expect(reading).toHaveBeenCalledOnce();
  reading.mockRestore();
});

it('moves a voice session to another device only when asked to', async () => {
  const first = randomUUID();
  await enter(vera, lobby, { voiceSessionId: first });
  const phone = await new TestClient(service.origin, vera.email).login();
  await phone.connect();
  expect(await phone.ask('voice:snapshot')).toMatchObject({ otherVoiceSessionIds: [first] });
  // The phone hasn't named the session it would replace, so the seat stays with the first device.
  expect(await enter(phone, lobby, { voiceSessionId: randomUUID() })).toMatchObject({
    ok: false,
    error: 'Participant is already in voice',
  });
  const replacing = { voiceSessionId: randomUUID(), replaceVoiceSessionIds: [first] };
  expect(await enter(phone, lobby, replacing)).toMatchObject({ ok: true });
  expect(await vera.next('voice:disconnected')).toEqual({ reason: 'transferred', voiceSessionId: first });
  // A closed login gets no time to reconnect: miss() gives up the seat at once instead of keeping
  // it for 30 seconds.
  await phone.post('/auth/logout-session');
  await present(anna, lobby, (people) => people.length === 0);
});

it('ends the stay in a voice channel when the user calls or answers on another device', async () => {
  const phone = await new TestClient(service.origin, vera.email).login();
  await phone.connect();
  const { chatId } = (await anna.post('/chats/direct/enroll', { participantUserId: vera.id })).body;
  const call = async (caller: TestClient, callee: TestClient) => {
    caller.emit('call:start', { requestId: randomUUID(), chatId, targetUserId: callee.id });
    return (await caller.next('call:started'))['callId'];
  };
  await enter(vera, lobby);
  await enter(anna, lobby);
  // Vera calls from the phone while her other device holds the seat, so the call ends her stay
  // there.
  const outgoing = await call(phone, anna);
  expect(await vera.next('voice:disconnected')).toMatchObject({ reason: 'transferred' });
  phone.emit('call:end', { callId: outgoing });
  await phone.next('call:ended');

  await enter(vera, lobby);
  const incoming = await call(anna, vera);
  // A call that is still ringing changes nothing; her stay ends once the phone accepts.
  expect(await vera.count('voice:disconnected')).toBe(0);
  phone.emit('call:accept', { callId: incoming });
  expect(await vera.next('voice:disconnected')).toMatchObject({ reason: 'transferred' });
  expect(await phone.ask('voice:snapshot')).toMatchObject({ otherVoiceSessionIds: [] });
  // Anna was called and made her own call on the very device that holds her seat, so neither call
  // ended her stay.
  expect(await anna.count('voice:disconnected')).toBe(0);
  anna.emit('call:end', { callId: incoming });
  await anna.next('call:ended');
  phone.disconnect();
});

it('lets moderators mute, move and disconnect those below them', async () => {
  await enter(vera, lobby);
  await enter(boris, lobby);
  // Vera lacks the permission, and the refusal still comes as a result with the type of the
  // request.
  expect(await moderate(vera, 'mute', boris, { muted: true })).toMatchObject({ type: 'mute', ok: false });
  expect(await moderate(boris, 'mute', vera, { muted: true })).toMatchObject({ ok: true });
  expect(await vera.next('voice:moderation:state')).toEqual({ serverMuted: true });
  // Joining again doesn't lift the mute.
  expect(await enter(vera, lobby, { voiceSessionId: randomUUID() })).toMatchObject({
    connection: { serverMuted: true },
  });

  const destinations = `/community-voice/channels/participants/${vera.id}/move-destinations`;
  const { channels } = (await boris.get(destinations)).body;
  // The present channel is included, so the lobby is listed although Vera is sitting there.
  expect(channels.map(({ id }: { id: string }) => id)).toEqual([lobby, hall]);
  expect(
    (await vera.get(`/community-voice/channels/participants/${boris.id}/move-destinations`)).status,
  ).toBe(403);
  // This ok means that the request was accepted. The seat changes when her client enters the hall,
  // or not at all, as here.
  expect(await moderate(boris, 'move', vera, { channelId: hall })).toMatchObject({ ok: true });
  const command = await vera.next('voice:moderation:command');
  expect(command).toMatchObject({ type: 'move', channelId: hall });
  // Spreading the command returns its requestId, without which finishMove() would ignore the
  // report.
  vera.emit('voice:moderation:move:result', { ...command, ok: false, error: 'Нет звука' });
  expect(await boris.next('voice:moderation:error')).toEqual({ error: 'Нет звука' });
  // A failed move costs her the seat as well, rather than leaving her in the lobby.
  expect(await vera.next('voice:disconnected')).toMatchObject({ reason: 'move_failed' });

  await enter(vera, hall);
  expect(await moderate(boris, 'disconnect', vera)).toMatchObject({ ok: true });
  expect(await vera.next('voice:disconnected')).toMatchObject({ reason: 'forced' });
  // A seat without a session has no client to command, so the move below changes the seat itself
  // and the hall is announced directly.
  service.service.voice.seat(vera.id, lobby);
  await moderate(boris, 'move', vera, { channelId: hall });
  await present(anna, hall, ([first]) => first?.['userId'] === vera.id);
});

it('moves somebody to the last requested channel, also after their connection was lost', async () => {
  const session = { voiceSessionId: randomUUID() };
  await enter(vera, lobby, session);
  vera.disconnect();
  // The request is stored with her voice session. The command may get lost with the connection, so
  // entering again with the same session sends it once more.
  await moderate(boris, 'move', vera, { channelId: hall });
  await vera.connect();
  await enter(vera, lobby, session);
  expect(await vera.next('voice:moderation:command')).toMatchObject({ channelId: hall });
  // Her seat is still in the lobby, because she never reported or carried out the move to the
  // hall. The pending move keeps the service from treating this request as already fulfilled, and
  // she gets a second command.
  await moderate(boris, 'move', vera, { channelId: lobby });
  expect(await vera.next('voice:moderation:command')).toMatchObject({ channelId: lobby });
});

it('does not move somebody who has left and joined again since', async () => {
  await enter(vera, lobby);
  vera.disconnect();
  await moderate(boris, 'move', vera, { channelId: hall });
  await vera.connect();
  const session = { voiceSessionId: randomUUID() };
  // The second time after another lost connection.
  for (let time = 0; time < 2; time++) await enter(vera, lobby, session);
  // The move was requested for the voice session she had before. Her first entry starts a new run,
  // which sends no command. The second continues that run, but its id differs from the one in the
  // move, so the command is held back again.
  expect(await vera.count('voice:moderation:command')).toBe(0);
});

it('keeps somebody out who was sent away or taken over while their connection was lost', async () => {
  const session = { voiceSessionId: randomUUID() };
  await enter(vera, lobby, session);
  vera.disconnect();
  await moderate(boris, 'disconnect', vera);
  await vera.connect();
  // The notice of the dismissal went out while she was offline. Her attempt to return is therefore
  // refused, and the reason is sent again.
  expect(await enter(vera, lobby, session)).toMatchObject({ ok: false });
  expect(await vera.next('voice:disconnected')).toEqual({ reason: 'forced', ...session });

  const next = { voiceSessionId: randomUUID() };
  // The refusal concerns the dismissed voice session alone; a new id from the same login gets in.
  expect(await enter(vera, lobby, next)).toMatchObject({ ok: true });
  vera.disconnect();
  const phone = await new TestClient(service.origin, vera.email).login();
  await phone.connect();
  await enter(phone, lobby, { replaceVoiceSessionIds: [next.voiceSessionId] });
  // The phone leaves first, so the seat is free when Vera returns. What keeps her out is the
  // recorded dismissal, not somebody in her place.
  phone.emit('voice:disconnect');
  await phone.next('voice:disconnect:result');
  phone.disconnect();
  await vera.connect();
  expect(await enter(vera, lobby, next)).toMatchObject({ ok: false });
  expect(await vera.next('voice:disconnected')).toEqual({ reason: 'transferred', ...next });
});

it('ends with the right to be there', async () => {
  const access = `/community-voice/channels/${lobby}/voice/access`;
  await enter(vera, lobby);
  const { roles } = (await anna.get(`${path}/roles`)).body;
  const rule = { targetType: 'role', targetId: roles[0].id, allow: [], deny: ['CONNECT_VOICE'] };
  await anna.put(`${path}/channels/${lobby}/permission-overrides`, rule);
  expect(await vera.next('voice:disconnected')).toMatchObject({ reason: 'access_lost' });
  // She may still view the channel, so the refusal names the missing permission instead of
  // claiming that the channel doesn't exist.
  expect(await enter(vera, lobby)).toMatchObject({ ok: false, error: 'Missing permission: CONNECT_VOICE' });
  // Access over HTTP passes the same check as entering, so she can't get a new media token either.
  expect((await vera.post(access)).status).toBe(403);

  // The rule above was set for the lobby, so the hall is still open to her.
  await enter(vera, hall);
  await anna.post(`${path}/members/${vera.id}/kick`, {});
  expect(await vera.next('voice:disconnected')).toMatchObject({ reason: 'access_lost' });
  await enter(boris, hall);
  // The channel can no longer be located after this, which counts as having no permissions there.
  await anna.delete(path, { communityName: 'Клуб' });
  expect(await boris.next('voice:disconnected')).toMatchObject({ reason: 'access_lost' });
});

/**
 * Undefined if the participant or the track is missing, so an expected false also proves that the
 * track is there.
 */
const isMuted = (participant: MediaParticipant | undefined, wanted: MediaSource) =>
  participant?.tracks.find(({ source }) => source === wanted)?.muted;
const isMicrophoneMuted = (participant: MediaParticipant | undefined) => isMuted(participant, 'microphone');
const access = async (client: TestClient, channelId: string, voiceSessionId: string) =>
  (await client.post(`/community-voice/channels/${channelId}/voice/access`, { voiceSessionId })).body;

it('lets only those who sit in a channel into its room, and forwards only what they may say', async () => {
  const voiceSessionId = randomUUID();
  // A token needs the right to join but no seat, so she can get one before entering.
  const early = await access(vera, lobby, voiceSessionId);
  media.connect(early.participantToken);
  // The room admitted her token, but the join handler found no seat and removed her at once.
  expect(media.participants(lobby)).toEqual([]);

  await enter(vera, lobby, { voiceSessionId });
  const { participantToken, ...rest } = await access(vera, lobby, voiceSessionId);
  expect(rest).toEqual({
    serverUrl: service.origin,
    canPublish: true,
    canPublishCamera: true,
    canPublishScreenShare: true,
    activeScreenShareUserIds: [],
  });
  const grant = media.connect(participantToken);
  expect(grant).toMatchObject({ identity: `${vera.id}.${voiceSessionId}`, name: 'Вера' });
  await enter(boris, lobby);
  await moderate(boris, 'mute', vera, { muted: true });
  // Published after the mute, so this checks that a new track is muted on arrival, not just those
  // present when the moderator acts.
  media.publish(grant, 'microphone');
  expect(isMicrophoneMuted(media.participants(lobby)[0])).toBe(true);
  // A moderator's mute may end during the session, so it leaves the client's right to publish
  // untouched.
  expect((await access(vera, lobby, voiceSessionId)).canPublish).toBe(true);
  await moderate(boris, 'mute', vera, { muted: false });
  expect(isMicrophoneMuted(media.participants(lobby)[0])).toBe(false);

  const { roles } = (await anna.get(`${path}/roles`)).body;
  const rule = { targetType: 'role', targetId: roles[0].id, allow: [], deny: ['SPEAK'] };
  await anna.put(`${path}/channels/${lobby}/permission-overrides`, rule);
  expect(isMicrophoneMuted(media.participants(lobby)[0])).toBe(true);
  const listening = await access(vera, lobby, voiceSessionId);
  expect(listening.canPublish).toBe(false);
  // The sound of a screen needs SPEAK as well as SHARE_SCREEN, so it disappears together with the
  // microphone.
  expect(media.grantOf(listening.participantToken).sources).toEqual(['camera', 'screen_share']);
  await anna.put(`${path}/channels/${lobby}/permission-overrides`, { ...rule, deny: [] });
  expect(isMicrophoneMuted(media.participants(lobby)[0])).toBe(false);
  // Her connection was made with the first token, so the restored right has to be applied to the
  // participant already in the room.
  expect(media.allowed.get(grant.identity)).toContain('microphone');

  await moderate(boris, 'disconnect', vera);
  // Losing the seat also ends the media connection.
  expect(media.participants(lobby)).toEqual([]);
});

// The seat is given up after exactly 30 seconds, so 29 is the last full second at which coming
// back helps.
it.each([
  [29, true],
  [30, false],
])('after %i s without sound somebody keeps their seat: %s', async (seconds, isKept) => {
  const voiceSessionId = randomUUID();
  await enter(vera, lobby, { voiceSessionId });
  const { participantToken } = await access(vera, lobby, voiceSessionId);
  media.connect(participantToken);
  // Faked after the requests are done, and limited to timeouts, because the absence is timed with
  // setTimeout.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  media.remove(lobby, media.grantOf(participantToken).identity);
  vi.advanceTimersByTime(seconds * 1000);
  // After 29 seconds the seat still exists and joining stops its timer. After 30 it is gone, and
  // so the join is undone.
  media.connect(participantToken);
  // Far beyond the limit, so a timer that was still running would have taken the seat by now.
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  // Her connection has been there all the time: another tab may hold it.
  expect(service.service.voice.of(vera.id) !== undefined).toBe(isKept);
});

it('tells a room no name that its owner shows to contacts only', async () => {
  // The name is fixed in the token, so a new one is requested after each change of the setting.
  const nameInRoom = async () =>
    media.grantOf((await access(vera, lobby, randomUUID())).participantToken).name;
  await vera.patch('/users/me/privacy', { nameVisibility: 'contacts' });
  expect(await nameInRoom()).toBe('Пользователь');
  await vera.patch('/users/me/privacy', { nameVisibility: 'everyone' });
  expect(await nameInRoom()).toBe('Вера');
});

it('shows a shared screen for as long as its track is there', async () => {
  const voiceSessionId = randomUUID();
  await enter(vera, lobby, { voiceSessionId });
  const grant = media.connect((await access(vera, lobby, voiceSessionId)).participantToken);
  media.publish(grant, 'screen_share');
  await present(anna, lobby, ([first]) => first?.['screenShareActive'] === true);
  // Boris has no seat in the lobby; the right to join is enough to learn who is sharing.
  expect((await access(boris, lobby, randomUUID())).activeScreenShareUserIds).toEqual([vera.id]);
  media.withdraw(grant, 'screen_share');
  await present(anna, lobby, ([first]) => first?.['screenShareActive'] === false);
});

it('forwards the sound of a shared screen only with the screen, and nothing of who is muted', async () => {
  const voiceSessionId = randomUUID();
  await enter(vera, lobby, { voiceSessionId });
  await enter(boris, lobby);
  const grant = media.connect((await access(vera, lobby, voiceSessionId)).participantToken);
  // Boris has a seat but no media connection, so the first participant in the room is Vera.
  const isSilent = () => isMuted(media.participants(lobby)[0], 'screen_share_audio');
  media.publish(grant, 'screen_share_audio');
  // Sound without a visible screen is held back, since it could be a voice under another label.
  expect(isSilent()).toBe(true);
  // New tracks make the service go through all tracks of the participant again, which releases the
  // sound that was published before.
  media.publish(grant, 'screen_share');
  expect(isSilent()).toBe(false);
  await moderate(boris, 'mute', vera, { muted: true });
  expect(isSilent()).toBe(true);
  await moderate(boris, 'mute', vera, { muted: false });
  expect(isSilent()).toBe(false);
  media.withdraw(grant, 'screen_share');
  expect(isSilent()).toBe(true);
});

it('keeps a mute when the service restarts', async () => {
  await enter(vera, lobby);
  await moderate(boris, 'mute', vera, { muted: true });
  await service.close();
  // The same folder brings back the stored mutes, and the same port lets the existing clients
  // reach the new service. Seats are held in memory, so Vera has to enter again.
  service = await startTestService({ media, dataFolder, port: Number(new URL(service.origin).port) });
  await vera.connect();
  // She was muted in the lobby but enters the hall: a mute is stored for the community, not for
  // one channel.
  expect(await enter(vera, hall)).toMatchObject({ connection: { serverMuted: true } });
});

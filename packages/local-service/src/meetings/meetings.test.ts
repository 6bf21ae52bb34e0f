/*
 * Runs a real service over HTTP with test media rooms and a clock that the tests move by hand. Two
 * accounts serve the whole file: boris organizes, and vera is the account that organizes nothing
 * here. A new meeting is created before each test, and the helpers find it through the shared
 * variable path. The tests about restarts start services of their own on a temporary data folder.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { LocalService } from '../index';
import type { MediaGrant } from '../media/media-rooms';
import { startTestService, TestClient } from '../testing/client';
import { TestMediaRooms } from '../testing/media-rooms';

/**
 * Tests only move this forward and don't reset it, so a later test begins at the time the earlier
 * ones left behind.
 */
let now = Date.now();
const media = new TestMediaRooms();
let service: LocalService;
let boris: TestClient;
let vera: TestClient;
let path: string;

beforeAll(async () => {
  // The accounts are registered once, while the tests move the clock by more than four hours.
  // Their tokens have to outlast that.
  const accessTokenSeconds = 30 * 24 * 3600;
  service = await startTestService({ clock: () => now, accessTokenSeconds, media, recordings: 'sample' });
  boris = await TestClient.register(service.origin, 'Борис');
  vera = await TestClient.register(service.origin, 'Вера');
});
afterAll(() => service.close());
beforeEach(async () => {
  const { url } = (await boris.post('/meetings')).body;
  // The 32 characters are 24 random bytes in base64url.
  expect(url).toMatch(/\/m\/[\w-]{32}$/);
  path = `/meetings/${url.split('/').at(-1)}`;
});

/** A person without an account. Their requests only carry the leave token. */
class Guest extends TestClient {
  /**
   * Set by join. A Guest made with the constructor alone has none.
   */
  grant!: MediaGrant;

  static async join(name: string, details: object = {}): Promise<Guest> {
    const guest = new Guest(service.origin);
    const { status, body } = await guest.post(`${path}/join`, { name, ...details });
    expect(status).toBe(200);
    // TestClient sends this token with its requests, so from here on the guest acts with the leave
    // token.
    guest.accessToken = body.leaveToken;
    // Joining over HTTP isn't enough to be in the media room; a client connects with the second
    // token.
    guest.grant = media.connect(body.participantToken);
    return guest;
  }
}

/**
 * Pass an id to send the same message again. Otherwise each message gets a new one.
 */
const message = (text: string, image?: Blob, id: string = randomUUID()) => {
  const form = new FormData();
  form.append('id', id);
  form.append('text', text);
  if (image) form.append('image', image, 'picture.png');
  return form;
};
/**
 * The signature at the start is what makes this a PNG for the service. In latin1 \x89 stays one
 * byte, while UTF-8 would make two of it.
 */
const PICTURE = new Blob([Buffer.from('\x89PNG\r\n\x1a\nsmall', 'latin1')], { type: 'image/png' });

it('lets guests meet, write and raise their hands', async () => {
  const stranger = new TestClient(service.origin);
  expect((await stranger.get(`${path}/card`)).body).toMatchObject({ status: 'open' });
  // The spaces have to be gone from the name in the grant below.
  const guest = await Guest.join('  Глеб ');
  const other = await Guest.join('Даша');
  expect(guest.grant).toMatchObject({ name: 'Глеб', room: path.split('/').at(-1) });

  expect((await guest.post(`${path}/hand`, { raised: true })).body).toEqual({ raised: true });
  expect((await other.get(`${path}/participants`)).body.participants).toEqual(
    expect.arrayContaining([
      { identity: guest.grant.identity, handRaised: true },
      { identity: other.grant.identity, handRaised: false },
    ]),
  );

  const id = randomUUID();
  // Sends one message twice, as after a lost response. The next message getting sequence 2 shows
  // that it was stored once.
  for (let attempt = 0; attempt < 2; attempt++) {
    expect((await guest.post(`${path}/chat`, message('Вид\nиз окна', PICTURE, id))).status).toBe(200);
  }
  // Another sender can't use an id that is taken in this meeting.
  expect((await other.post(`${path}/chat`, message('Чужой номер', undefined, id))).status).toBe(409);
  await other.post(`${path}/chat`, message('Красиво'));
  const { body: messages } = await other.get(`${path}/chat?after=0`);
  // The part of the leave token before the dot is the participant's id.
  expect(messages).toMatchObject([
    { id, sequence: 1, senderName: 'Глеб', text: 'Вид\nиз окна', imageSize: PICTURE.size },
    { sequence: 2, senderId: other.accessToken.split('.')[0], text: 'Красиво', imageSize: 0 },
  ]);
  // The message with the given sequence isn't repeated.
  expect((await other.get(`${path}/chat?after=1`)).body).toHaveLength(1);
  const image = await other.get(`${path}/chat/${id}/image`);
  expect([image.headers.get('content-type'), image.body.length]).toEqual(['image/png', PICTURE.size]);
  // Declared as an image, but its bytes are not one.
  const page = new Blob(['<script>'], { type: 'image/png' });
  expect((await guest.post(`${path}/chat`, message('', page))).status).toBe(400);
  const endless = message('Привет');
  // Twenty extra fields exceed the number that a form may have.
  for (let field = 0; field < 20; field++) endless.append(`more${field}`, '');
  expect((await guest.post(`${path}/chat`, endless)).status).toBe(413);

  // Leaving twice is no error, although the token opens nothing else any more.
  for (let attempt = 0; attempt < 2; attempt++) {
    expect(await guest.post(`${path}/leave`)).toMatchObject({ status: 200, body: {} });
  }
  expect((await guest.get(`${path}/chat?after=0`)).status).toBe(401);
  expect((await other.get(`${path}/participants`)).body.participants).toHaveLength(1);
});

it('gives a guest nothing that belongs to the organizer, to another meeting or to nobody', async () => {
  const guest = await Guest.join('Глеб');
  const target = await Guest.join('Даша');
  const person = `${path}/participants/${target.grant.identity}`;
  const organizing = [`${path}/end`, `${person}/mute`, `${person}/remove`, `${path}/recording`];
  // To the account routes a leave token is no login, hence 401. The account of vera is valid but
  // not the organizer's, hence 403.
  for (const route of [...organizing, '/meetings']) expect((await guest.post(route)).status).toBe(401);
  for (const route of organizing) expect((await vera.post(route)).status).toBe(403);
  expect((await vera.get(`${path}/host`)).body).toEqual({ isHost: false });

  const { url } = (await vera.post('/meetings')).body;
  const elsewhere = `/meetings/${url.split('/').at(-1)}`;
  const nobody = new TestClient(service.origin);
  // Two checks at once: a leave token is worth nothing in another meeting, and these routes answer
  // nobody without one.
  for (const route of ['participants', 'chat?after=0', 'recording', `chat/${randomUUID()}/image`]) {
    expect((await guest.get(`${elsewhere}/${route}`)).status).toBe(401);
    expect((await nobody.get(`${path}/${route}`)).status).toBe(401);
    // An account token doesn't replace a leave token.
    expect((await boris.get(`${path}/${route}`)).status).toBe(401);
  }
  expect((await nobody.post(`${path}/chat`, message('Привет'))).status).toBe(401);
  // Has the length of a real link but was never created.
  expect((await nobody.get(`/meetings/${'a'.repeat(32)}`)).status).toBe(404);
});

it('lets the organizer mute, remove and end for all', async () => {
  const guest = await Guest.join('Глеб');
  media.publish(guest.grant, 'microphone');
  const person = `${path}/participants/${guest.grant.identity}`;
  expect((await boris.get(`${path}/host`)).body).toEqual({ isHost: true });
  const mutes: unknown[] = [];
  // Collects the mute state from each event, so that the order of the two changes can be compared.
  const unsubscribe = media.on('tracks', ({ tracks }) => mutes.push(tracks[0]?.muted));
  expect((await boris.post(`${person}/mute`)).status).toBe(200);
  unsubscribe();
  // The guest may unmute the microphone again.
  expect(mutes).toEqual([true, false]);

  expect((await boris.post(`${person}/remove`)).status).toBe(200);
  expect(media.participants(guest.grant.room)).toEqual([]);
  expect((await guest.get(`${path}/participants`)).status).toBe(401);
  // The guest still holds the grant. Connecting with it again must not bring them back into the
  // room.
  media.connect(JSON.stringify(guest.grant));
  expect(media.participants(guest.grant.room)).toEqual([]);

  const back = await Guest.join('Глеб');
  await back.post(`${path}/chat`, message('Я снова тут'));
  // Ends the meeting while back is still in it, with a chat message to delete.
  expect((await boris.post(`${path}/end`)).status).toBe(200);
  // Media tokens outlive the meeting.
  media.connect(JSON.stringify(back.grant));
  expect(media.participants(back.grant.room)).toEqual([]);
  // The token belonged to this meeting, so the answer is 410 and not the 401 of a removed person.
  for (const route of ['', '/participants', '/chat?after=0']) {
    expect((await back.get(path + route)).status).toBe(410);
  }
  expect((await back.post(`${path}/join`, { name: 'Глеб' })).status).toBe(410);
  // A client that leaves late doesn't have to know that the meeting is over.
  expect((await back.post(`${path}/leave`)).status).toBe(200);
  expect((await back.get(`${path}/card`)).body).toMatchObject({ status: 'ended' });
});

it('keeps people out whom the organizer has removed, also after a restart', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  // Without the media option the service uses its own media rooms, whose answer about a token is
  // checked below.
  const first = await startTestService({ dataFolder });
  const organizer = await TestClient.register(first.origin, 'Борис');
  const { url } = (await organizer.post('/meetings')).body;
  const meeting = `/meetings/${url.split('/').at(-1)}`;
  const admit = async (name: string) => (await organizer.post(`${meeting}/join`, { name })).body;
  const [removed, present] = [await admit('Глеб'), await admit('Даша')];
  await organizer.post(`${meeting}/participants/${removed.leaveToken.split('.')[0]}/remove`);
  // Whatever keeps the removed person out now has to come from the data folder.
  await first.close();

  const second = await startTestService({ dataFolder });
  // Asks the restarted service about tokens that the first one issued. The person who wasn't
  // removed serves as the counterexample: their token must still be good.
  const isWelcome = async ({ participantToken }: { participantToken: string }) =>
    (await fetch(`${second.origin}/rtc/validate?access_token=${participantToken}`)).ok;
  expect([await isWelcome(removed), await isWelcome(present)]).toEqual([false, true]);
  await second.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

it('ends by itself after four hours', async () => {
  const guest = await Guest.join('Глеб');
  // Exactly the moment of expiresAt, which already counts as over. The request is refused whether
  // or not the timer has run.
  now += 4 * 3600_000;
  expect((await guest.get(path)).status).toBe(410);
});

/**
 * The organizer asks for a recording. A fixed requestKey repeats the same request.
 */
const request = async (mode = 'audio', requestKey: string = randomUUID()) =>
  (await boris.post(`${path}/recording`, { mode, requestKey })).body;
const stateFor = async (guest: Guest) => (await guest.get(`${path}/recording`)).body;

it('records only with the consent of all, and of those who come later', async () => {
  const guest = await Guest.join('Глеб');
  const other = await Guest.join('Даша');
  const requestKey = randomUUID();
  const { id } = await request('video', requestKey);
  // The same key gives the recording that exists already. A different key is refused with 409
  // while that one is in progress.
  expect((await request('video', requestKey)).id).toBe(id);
  expect((await boris.post(`${path}/recording`, { mode: 'audio', requestKey: randomUUID() })).status).toBe(
    409,
  );
  const agree = (who: Guest) => who.post(`${path}/recording/${id}/consent`, { accepted: true });
  await agree(guest);
  // One of two people has agreed, so the recording still waits. Acceptance is reported for the
  // person who asks.
  expect(await stateFor(guest)).toMatchObject({ recording: { state: 'consenting' }, accepted: true });
  expect((await stateFor(other)).accepted).toBe(false);

  expect((await other.get(`${path}/recording-notice`)).body).toEqual({ id, mode: 'video' });
  // Without consent nobody gets in during a recording. The next line joins with the id from the
  // notice.
  expect((await new TestClient(service.origin).post(`${path}/join`, { name: 'Илья' })).status).toBe(409);
  const late = await Guest.join('Илья', { recordingConsent: id });
  // This was the last answer needed, as the late guest agreed by joining.
  await agree(other);
  expect(await stateFor(late)).toMatchObject({ recording: { state: 'starting' }, accepted: true });

  now += 2000;
  expect((await stateFor(guest)).recording.state).toBe('active');
  const recording = `/meetings/recordings/${id}`;
  // For other accounts the recording doesn't seem to exist, so this is 404 and not 403.
  expect((await vera.post(`${recording}/stop`)).status).toBe(404);
  await boris.post(`${recording}/stop`);
  // Stopping doesn't make the file available at once. It can be fetched when the state is ready.
  expect((await boris.get(`${recording}/file`)).status).toBe(404);
  now += 5000;
  expect((await stateFor(guest)).recording.state).toBe('ready');
  expect((await other.get(`${path}/recording-notice`)).body).toBe(null);
  // An MP4 file has the type of its first box, ftyp, in bytes 4 to 7.
  expect((await boris.get(`${recording}/file`)).body.subarray(4, 8).toString()).toBe('ftyp');
  expect((await vera.get(`${recording}/file`)).status).toBe(404);
  expect((await vera.get('/meetings/recordings')).body).toEqual([]);

  await boris.delete(recording);
  // A deleted recording stays in the list as deleting for a while, but its file is refused
  // immediately. The entry is gone 62 seconds later.
  expect((await boris.get('/meetings/recordings')).body[0]).toMatchObject({ id, state: 'deleting' });
  expect((await boris.get(`${recording}/file`)).status).toBe(404);
  now += 62_000;
  expect((await boris.get('/meetings/recordings')).body).toEqual([]);
});

it('gives up a recording that one person refuses, and asks again under another id', async () => {
  const guest = await Guest.join('Глеб');
  const first = await request();
  // One refusal ends the request for everybody.
  await guest.post(`${path}/recording/${first.id}/consent`, { accepted: false });
  expect((await stateFor(guest)).recording).toMatchObject({
    state: 'failed',
    failure: 'Участник отказался от записи',
  });
  // A minute later the failure is no longer shown, and a new request is possible.
  now += 60_000;
  expect((await stateFor(guest)).recording).toBe(null);
  expect((await request()).id).not.toBe(first.id);
  // The new request starts without this guest's consent.
  expect((await stateFor(guest)).accepted).toBe(false);
});

it('does not wait for the consent of a crashed client, nor record it when it comes back', async () => {
  const guest = await Guest.join('Глеб');
  const crashed = await Guest.join('Даша');
  const { id } = await request();
  await guest.post(`${path}/recording/${id}/consent`, { accepted: true });
  // Drops only the media connection. The client sends no leave request, just as if it had crashed.
  media.remove(crashed.grant.room, crashed.grant.identity);
  // After 29 seconds the missing person's consent is still awaited, and after 31 it isn't. The
  // time allows for a short loss of connection.
  now += 29_000;
  expect((await stateFor(guest)).recording.state).toBe('consenting');
  now += 2000;
  expect((await stateFor(guest)).recording.state).toBe('starting');
  // The old token is void, so the person has to join again and meets the notice about the
  // recording.
  expect((await crashed.get(`${path}/recording`)).status).toBe(401);
});

it('keeps nobody out because of a question that was open when recording was switched off', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  const rooms = new TestMediaRooms();
  // Recording is switched on for this first run only. The second service below starts without the
  // option.
  let other = await startTestService({ dataFolder, media: rooms, recordings: 'sample' });
  const organizer = await TestClient.register(other.origin, 'Анна');
  const meeting = `/meetings/${(await organizer.post('/meetings')).body.url.split('/').at(-1)}`;
  rooms.connect((await organizer.post(`${meeting}/join`, { name: 'Анна' })).body.participantToken);
  const question = { mode: 'audio', requestKey: randomUUID() };
  // The question is left unanswered, and the data folder carries it into the next run.
  expect((await organizer.post(`${meeting}/recording`, question)).body.state).toBe('consenting');
  await other.close();
  other = await startTestService({ dataFolder });
  // With the old question still in force this would be 409, as nobody could start or finish that
  // recording.
  expect((await new TestClient(other.origin).post(`${meeting}/join`, { name: 'Даша' })).status).toBe(200);
  await other.close();
  rmSync(dataFolder, { recursive: true });
});

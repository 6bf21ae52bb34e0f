/*
 * Checks the media rooms of the local service with real clients in a real browser engine: sound,
 * pictures, messages, permissions and recovery from lost connections. Engine and service start
 * once for all tests, while each test gets a room of its own and its visitors' browser contexts
 * are closed afterwards. A test acts in one visitor's page or directly on the service, and then
 * looks at what arrives in another visitor's page. As news takes time to travel, most expectations
 * are polled until they hold.
 */
import { readFileSync } from 'node:fs';
import type { LocalService } from '@nadri/local-service';
import { storedMedia } from '@nadri/local-service/core/stored-media';
import type { MediaRooms } from '@nadri/local-service/media/media-rooms';
import { startTestService } from '@nadri/local-service/testing/client';
import type { Browser } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { startEngine, type VisitOptions, Visitor } from './visitors';

let browser: Browser;
let service: LocalService;
let media: MediaRooms;
/**
 * Set by meet and read by join, so a test calls meet first and join only for further people. The
 * name comes from the running test, which keeps rooms on the shared service apart.
 */
let room = '';

beforeAll(async () => {
  [browser, service] = await Promise.all([startEngine(), startTestService()]);
  media = service.service.media;
});

afterAll(async () => {
  // Either may be unset when the start failed, and the cleanup must not hide that error with one
  // of its own.
  await browser?.close();
  await service?.close();
});

afterEach(async () => {
  // Closing the contexts takes the visitors out of their rooms, while the engine stays for the
  // next test.
  await Promise.all(browser.contexts().map((context) => context.close()));
});

async function join(identity: string, options: Partial<VisitOptions> = {}): Promise<Visitor> {
  // The options come last, so a test can override even the room.
  return Visitor.join(browser, service, identity, { room, ...options });
}

/** Two people in a room of their own. */
async function meet(options: Partial<VisitOptions> = {}): Promise<[Visitor, Visitor]> {
  room = `room of ${expect.getState().currentTestName}`;
  return Promise.all([join('anna', options), join('boris', options)]);
}

/** Waits until more of it arrives than before. */
async function expectFlow(visitor: Visitor, from: string, source: string): Promise<void> {
  // Sound adds only energy and pictures add only frames, so one sum serves both kinds of source. A
  // track that has not arrived yet counts as 0.
  const amount = async () => {
    const { energy = 0, frames = 0 } = (await visitor.receivedFrom(from, source)) ?? {};
    return energy + frames;
  };
  const before = await amount();
  // A total alone would not do, because it stays after a track has stopped. With 12 frames before,
  // only 13 or more proves that pictures are arriving now.
  await expect.poll(amount).toBeGreaterThan(before);
}

it('lets people hear and see each other, and tells who speaks', async () => {
  const [anna, boris] = await meet();
  await anna.page.evaluate(() => visitor.room.localParticipant.enableCameraAndMicrophone());
  await boris.page.evaluate(() => visitor.room.localParticipant.setMicrophoneEnabled(true));
  await expectFlow(boris, 'anna', 'microphone');
  await expectFlow(boris, 'anna', 'camera');
  await expectFlow(anna, 'boris', 'microphone');
  // Sorted, so that the order in which the room lists the speakers does not matter.
  const speakers = () =>
    anna.page.evaluate(() => visitor.room.activeSpeakers.map(({ identity }) => identity).sort());
  await expect.poll(speakers).toEqual(['anna', 'boris']);

  await boris.page.evaluate(() => visitor.room.localParticipant.setMicrophoneEnabled(false));
  // A muted track stays in the list of what is received and is only marked, unlike one that was
  // unpublished.
  await expect.poll(() => anna.receivedFrom('boris', 'microphone')).toMatchObject({ isMuted: true });
  await expect.poll(speakers).toEqual(['anna']);
  await anna.page.evaluate(() => visitor.room.localParticipant.setCameraEnabled(false));
  await expect.poll(() => boris.receivedFrom('anna', 'camera')).toMatchObject({ isMuted: true });
  await anna.page.evaluate(() => visitor.room.localParticipant.setCameraEnabled(true));
  await expectFlow(boris, 'anna', 'camera');
});

it('lets nothing through of a source that the service has muted', async () => {
  const [anna, boris] = await meet();
  await anna.page.evaluate(() => visitor.room.localParticipant.setMicrophoneEnabled(true));
  await expectFlow(boris, 'anna', 'microphone');
  media.mute(room, 'anna', 'microphone', true);
  const isOpen = () => anna.page.evaluate(() => visitor.room.localParticipant.isMicrophoneEnabled);
  await expect.poll(isOpen).toBe(false);

  // Its client opens it all the same.
  await anna.page.evaluate(() => visitor.room.localParticipant.setMicrophoneEnabled(true));
  // The client now believes that its microphone is open, so its own state proves nothing. What
  // counts is what reaches the other side.
  await expect.poll(isOpen).toBe(true);
  const packets = async () => (await boris.receivedFrom('anna', 'microphone'))?.packets ?? 0;
  const before = await packets();
  // At one packet every 20 ms, 1.5 seconds of open sound would bring the 75 packets named below.
  await boris.page.waitForTimeout(1500);
  // It would be 75; the last ones before the mute are counted late.
  expect((await packets()) - before).toBeLessThan(10);
  // The service must still list the track as muted, although its client opened it again.
  expect(media.participants(room).find(({ identity }) => identity === 'anna')?.tracks).toMatchObject([
    { source: 'microphone', muted: true },
  ]);

  media.mute(room, 'anna', 'microphone', false);
  await expectFlow(boris, 'anna', 'microphone');
});

it('carries messages to all or to some', async () => {
  const [anna, boris] = await meet();
  // Joins after meet, which has just set the name of the room.
  const clara = await join('clara');
  await anna.page.evaluate(() => visitor.say('to all', true));
  await anna.page.evaluate(() => visitor.say('to Clara', true, ['clara']));
  // Sorting makes the result independent of the order of arrival. Capitals sort before small
  // letters, so 'to Clara' stands before 'to all'.
  const messages = ({ page }: Visitor) => page.evaluate(() => visitor.messages.sort());
  await expect.poll(() => messages(boris)).toEqual(['anna: to all']);
  await expect.poll(() => messages(clara)).toEqual(['anna: to Clara', 'anna: to all']);
  // Those who are still connecting miss it.
  await anna.page.evaluate(() => visitor.say('quickly', false));
  await expect.poll(() => messages(boris)).toEqual(['anna: quickly', 'anna: to all']);
  await expect.poll(() => messages(clara)).toEqual(['anna: quickly', 'anna: to Clara', 'anna: to all']);
});

it('sends pictures as large as they are shown, and none that nobody sees', async () => {
  const [anna, boris] = await meet();
  await anna.page.evaluate(() => visitor.room.localParticipant.setCameraEnabled(true));
  const width = async () => (await boris.receivedFrom('anna', 'camera'))?.width;
  // This is the width that the visitor page gives each new video element.
  await expect.poll(width).toBe(640);
  await boris.page.evaluate(() => visitor.resize(1280));
  await expect.poll(width).toBe(1280);
  await boris.page.evaluate(() => visitor.resize(200));
  // A place of 200 gets the picture of 320: the service chooses among the sizes that are sent and
  // does not scale to the exact width.
  await expect.poll(width).toBe(320);

  const isSending = () =>
    anna.page.evaluate(async () => {
      // This runs inside the page, where the client's enum of sources is not at hand. The cast
      // lets the plain string pass instead.
      const { sender } = visitor.room.localParticipant.getTrackPublication('camera' as never)!.track!;
      // The sender has one encoding for each size it offers. False means that all of them are
      // switched off, so the camera's pictures are no longer sent at all.
      return sender!.getParameters().encodings.some(({ active }) => active);
    });
  await boris.page.evaluate(() => visitor.hide());
  await expect.poll(isSending).toBe(false);
  // Resizing also makes the element visible again, which undoes the hiding.
  await boris.page.evaluate(() => visitor.resize(640));
  await expectFlow(boris, 'anna', 'camera');

  await boris.page.evaluate(() => visitor.publicationOf('anna', 'camera').setSubscribed(false));
  // Without a subscription the publication still exists but has no track, and the visitor page
  // leaves such publications out.
  await expect.poll(() => boris.received()).toEqual([]);
  await boris.page.evaluate(() => visitor.publicationOf('anna', 'camera').setSubscribed(true));
  await expectFlow(boris, 'anna', 'camera');
});

it.each([
  ['vp8', { videoCodec: 'vp8', simulcast: true }, 'video/VP8'],
  ['h264', { videoCodec: 'h264', simulcast: false }, 'video/H264'],
  ['a codec that is not offered', { videoCodec: 'vp9' }, 'video/VP8'],
] as const)('shares a screen in %s', async (_name, options, codec) => {
  const [anna, boris] = await meet();
  // The function runs in the page and cannot see variables of the test, so the options travel as
  // an argument.
  await anna.page.evaluate((options) => visitor.shareScreen(options), options);
  await expectFlow(boris, 'anna', 'screen_share');
  expect(await boris.receivedFrom('anna', 'screen_share')).toMatchObject({ codec });

  await anna.page.evaluate(async () => {
    const { localParticipant } = visitor.room;
    const { track } = localParticipant.getTrackPublication('screen_share' as never)!;
    // With false the track is not stopped when it is unpublished. The page keeps one painted
    // screen and publishes the same track again below; a stopped one would show nothing.
    await localParticipant.unpublishTrack(track!.mediaStreamTrack, false);
  });
  await expect.poll(() => boris.received()).toEqual([]);
  await anna.page.evaluate((options) => visitor.shareScreen(options), options);
  await expectFlow(boris, 'anna', 'screen_share');
});

it('shows a recorded screen to whoever comes', async () => {
  const [anna, boris] = await meet();
  // Nobody joins as clara here: the service itself plays the file into the room under her name. To
  // the others she is a participant like any other, until she is removed.
  media.shareRecording({ room, identity: 'clara', name: 'Clara' }, readFileSync(storedMedia('route.ivf')));
  await expectFlow(anna, 'clara', 'screen_share');
  await expectFlow(boris, 'clara', 'screen_share');
  expect(await anna.receivedFrom('clara', 'screen_share')).toMatchObject({ width: 1280 });
  media.remove(room, 'clara');
  await expect.poll(() => anna.people()).toEqual(['boris']);
});

it('goes on after the sockets were lost, and tells what happened meanwhile', async () => {
  const [anna, boris] = await meet();
  const clara = await join('clara');
  await anna.page.evaluate(() => visitor.room.localParticipant.setMicrophoneEnabled(true));
  await expectFlow(boris, 'anna', 'microphone');
  await fetch(`${service.origin}/faults/cut-connections`, { method: 'POST' });
  // Happens right after the cut, so the others can miss the news and must learn of it when they
  // reconnect.
  media.remove(room, 'clara');
  // The exact list also rules out 'reconnecting' and 'ended': only the signal connection was
  // renewed.
  await expect.poll(() => boris.events()).toEqual(['signal lost', 'reconnected']);
  await expect.poll(() => anna.events()).toEqual(['signal lost', 'reconnected']);
  await expect.poll(() => boris.people()).toEqual(['anna']);
  await expect.poll(() => clara.events()).toContain('ended: PARTICIPANT_REMOVED');

  await expectFlow(boris, 'anna', 'microphone');
  await anna.page.evaluate(() => visitor.room.localParticipant.setCameraEnabled(true));
  await expectFlow(boris, 'anna', 'camera');
  await anna.page.evaluate(() => visitor.say('still here', true));
  await expect.poll(() => boris.page.evaluate(() => visitor.messages)).toEqual(['anna: still here']);
});

it('brings everything back after the media connections were lost', async () => {
  const [anna, boris] = await meet();
  await anna.page.evaluate(() => visitor.room.localParticipant.enableCameraAndMicrophone());
  await expectFlow(boris, 'anna', 'camera');
  await fetch(`${service.origin}/faults/cut-media`, { method: 'POST' });
  // Other events may come before this one, so the check does not ask for an exact list.
  await expect.poll(() => anna.events()).toContain('reconnected');
  await expect.poll(() => boris.events()).toContain('reconnected');
  // Exactly two, microphone and camera: nothing is missing and nothing was left over from before
  // the cut.
  await expect.poll(async () => (await boris.received()).length).toBe(2);
  await expectFlow(boris, 'anna', 'microphone');
  await expectFlow(boris, 'anna', 'camera');
  await expect.poll(() => anna.people()).toEqual(['boris']);
});

it('lets a listener speak once that is allowed, also after the connection was lost', async () => {
  const [anna] = await meet();
  // An empty list of sources lets her in as a listener only.
  const clara = await join('clara', { sources: [] });
  media.allow(room, 'clara', ['microphone']);
  // The permission reaches the client some time after the service grants it. Each poll therefore
  // tries again, and a refusal counts as not speaking yet.
  const isSpeaking = () =>
    clara.page.evaluate(async () => {
      const { localParticipant } = visitor.room;
      await localParticipant.setMicrophoneEnabled(true).catch(() => {});
      return localParticipant.isMicrophoneEnabled;
    });
  await expect.poll(isSpeaking).toBe(true);
  await expectFlow(anna, 'clara', 'microphone');
  await fetch(`${service.origin}/faults/cut-media`, { method: 'POST' });
  await expect.poll(() => clara.events()).toContain('reconnected');
  // Her token allowed no source, so sound after the cut shows that the later permission was kept
  // through the reconnection.
  await expectFlow(anna, 'clara', 'microphone');
});

it('decides who may come in, speak and stay', async () => {
  const [anna, boris] = await meet();
  const grant = { room, identity: 'clara', name: 'Clara', sources: [] };
  const token = media.token(grant);
  const clara = await Visitor.open(browser, service, 'clara');
  // One added letter must make the token invalid.
  await expect(clara.enter(service.origin, `${token}x`)).rejects.toThrow();
  // The client's own choice is a protocol that the service lacks.
  await clara.enter(service.origin, token, { singlePeerConnection: true });
  await expect(
    clara.page.evaluate(() => visitor.room.localParticipant.setMicrophoneEnabled(true)),
  ).rejects.toThrow('insufficient permissions');

  media.remove(room, 'clara');
  await expect.poll(() => clara.events()).toContain('ended: PARTICIPANT_REMOVED');
  // The token that let her in before is refused after her removal, but a new one for the same
  // grant is accepted.
  await expect(clara.enter(service.origin, token)).rejects.toThrow();
  await clara.enter(service.origin, media.token(grant));

  // A second visitor with the same identity takes the place of the first, whose connection is
  // ended. The others still see one boris.
  const another = await join('boris');
  await expect.poll(() => boris.events()).toEqual(['ended: DUPLICATE_IDENTITY']);
  await expect.poll(() => anna.people()).toEqual(['boris', 'clara']);
  await another.page.evaluate(() => visitor.room.disconnect());
  await expect.poll(() => anna.people()).toEqual(['clara']);
  media.close(room);
  // Only those still in the room are told that it was closed: boris has left by himself before.
  await expect.poll(() => anna.events()).toEqual(['ended: ROOM_DELETED']);
  expect(media.participants(room)).toEqual([]);
});

/*
 * Follows a CaptureSwitch through starts, stops and late answers, with a fake stream and a fake
 * room. Both write what happens to them into one list, together with what the switch reports, so
 * the tests can compare the order of events as well as the events themselves.
 */
import type { LocalTrack } from 'livekit-client';
import { expect, test } from 'vitest';
import { CaptureSwitch } from './capture-switch';

class Capture {
  readonly done: string[] = [];
  /**
   * Replaced by the listener that the switch adds to the video track; calling it acts as the
   * system ending the capture.
   */
  end = () => {};
  readonly stream = {
    getTracks: () => [{ stop: () => this.done.push('capture stopped') }],
    getVideoTracks: () => [
      {
        addEventListener: (_name: string, end: () => void) => {
          this.end = end;
        },
      },
    ],
  } as unknown as MediaStream;
  readonly track = { stop: () => {} } as LocalTrack;
  /**
   * When set, it stands for the room's answer, so that a test can delay it or hold it back
   * forever.
   */
  publishing: Promise<never> | undefined;
  readonly switch = new CaptureSwitch<string>(
    {
      publishTrack: () => this.publishing ?? (Promise.resolve({}) as never),
      unpublishTrack: async () => {
        this.done.push('unpublished');
        return undefined;
      },
    },
    (shown) => this.done.push(shown ?? 'off'),
  );

  start(open = async () => this.stream): Promise<void> {
    return this.switch.start(open, async (capture) => {
      await capture.publish(this.track, {});
      return 'on';
    });
  }
}

test('is on until the system ends the capture', async () => {
  const capture = new Capture();
  // The second start returns at once because a run already exists, so 'on' is reported only once.
  await Promise.all([capture.start(), capture.start()]);
  capture.end();
  expect(capture.done).toEqual(['on', 'capture stopped', 'unpublished', 'off']);
});

test('captures nothing more when it is switched off while it starts', async () => {
  const capture = new Capture();
  let answer = (_stream: MediaStream) => {};
  const question = new Promise<MediaStream>((resolve) => {
    answer = resolve;
  });
  const asking = capture.start(() => question);
  // There is no stream to stop yet, so 'off' comes first. The stream that arrives later belongs to
  // a dropped run and is stopped by start() itself.
  capture.switch.stop();
  answer(capture.stream);
  await asking;
  // Taking the entries out empties the list for the next part.
  expect(capture.done.splice(0)).toEqual(['off', 'capture stopped']);

  // A lost room doesn't answer for a long time.
  capture.publishing = new Promise(() => {});
  const publishing = capture.start();
  // Lets start() get past open() and into publishing before the switch is stopped.
  await Promise.resolve();
  capture.switch.stop();
  // Must settle although publishTrack never answers.
  await publishing;
  expect(capture.done).toEqual(['capture stopped', 'unpublished', 'off']);

  // It was still being prepared.
  await capture.switch.start(
    async () => capture.stream,
    async (publication) => {
      // The run ends inside the publish callback, so its result 'on' must no longer be reported.
      capture.switch.stop();
      await publication.publish(capture.track, {});
      return 'on';
    },
  );
  expect(capture.done).not.toContain('on');
});

test('withdraws what a reconnecting room publishes after the end', async () => {
  const capture = new Capture();
  let publish = () => {};
  capture.publishing = new Promise((resolve) => {
    publish = () => resolve(undefined as never);
  });
  const starting = capture.start();
  await Promise.resolve();
  capture.switch.stop();
  await starting;
  // Forgets the entries of the stop itself, so that only the effect of the late answer remains.
  capture.done.length = 0;
  publish();
  await capture.publishing;
  expect(capture.done).toEqual(['unpublished']);
});

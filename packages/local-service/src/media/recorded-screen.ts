/*
 * Plays a recorded VP8 file into a room as if a member were sharing a screen. The file is cut into
 * frames once, and a timer then turns one frame at a time into RTP-like packets that go straight
 * to the published track, without a network connection.
 */
import { randomInt } from 'node:crypto';
import { AddTrackRequest, TrackSource, TrackType, VideoLayer, VideoQuality } from '@livekit/protocol';
import type { IncomingStream } from './incoming-stream';
import { Member } from './member';
import { PublishedTrack } from './published-track';
import type { Admission } from './tokens';

const LARGEST_PAYLOAD = 1100;
/** The clock rate of video timestamps. */
const TICKS_PER_SECOND = 90_000;
const FILE_HEADER = 32;
const FRAME_HEADER = 12;

/** The VP8 frames of an IVF file. */
export class Recording {
  readonly width: number;
  readonly height: number;
  readonly framesPerSecond: number;
  readonly frames: Buffer[] = [];

  constructor(file: Buffer) {
    this.width = file.readUInt16LE(12);
    this.height = file.readUInt16LE(14);
    this.framesPerSecond = file.readUInt32LE(16) / file.readUInt32LE(20);
    // Frames follow the file header, each behind its own 12 byte header that begins with the size.
    // With a 32 byte file header, a first frame of 500 bytes spans 44 to 544.
    for (let at = file.readUInt16LE(6) || FILE_HEADER; at < file.length; ) {
      const start = at + FRAME_HEADER;
      at = start + file.readUInt32LE(at);
      this.frames.push(file.subarray(start, at));
    }
  }
}

/** A member without a client who shares a recorded screen in a loop. */
export class RecordedScreen extends Member {
  readonly track: PublishedTrack;
  readonly #stream: IncomingStream;
  readonly #timer: NodeJS.Timeout;
  #nextFrame = 0;
  #sequence = randomInt(0x10000);

  constructor(
    admission: Admission,
    private readonly recording: Recording,
  ) {
    super(admission);
    const { width, height, framesPerSecond } = recording;
    const request = new AddTrackRequest({
      type: TrackType.VIDEO,
      source: TrackSource.SCREEN_SHARE,
      ...{ width, height },
      layers: [new VideoLayer({ quality: VideoQuality.HIGH, width, height })],
    });
    this.track = new PublishedTrack(this, request);
    this.#stream = this.track.addStream(randomInt(2, 2 ** 32 - 1), '');
    this.#timer = setInterval(() => this.#showFrame(), 1000 / framesPerSecond);
  }

  override end(): void {
    clearInterval(this.#timer);
  }

  #showFrame(): void {
    const { frames, framesPerSecond } = this.recording;
    const frame = frames[this.#nextFrame % frames.length] as Buffer;
    // The counter keeps growing when the recording loops, so timestamps continue to rise: by 3000
    // per frame at 30 frames per second.
    const timestamp = (this.#nextFrame++ * TICKS_PER_SECOND) / framesPerSecond;
    // A frame of 2500 bytes becomes parts of 1100, 1100 and 300. The first gets the descriptor
    // byte 0x10, which marks the start of the frame, and the last gets the marker.
    for (let at = 0; at < frame.length; at += LARGEST_PAYLOAD) {
      const part = frame.subarray(at, at + LARGEST_PAYLOAD);
      this.track.receive(this.#stream, {
        sequence: this.#sequence++ & 0xffff,
        timestamp,
        marker: at + LARGEST_PAYLOAD >= frame.length,
        ssrc: this.#stream.ssrc,
        payload: Buffer.concat([Buffer.from([at === 0 ? 0x10 : 0]), part]),
        extensions: null,
      });
    }
  }
}

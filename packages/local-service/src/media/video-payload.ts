/*
 * Finds the packets at which a decoder can start, and renumbers VP8 pictures when the source
 * encoding changes. Both jobs read VP8 headers through readVp8Descriptor, which gives the header's
 * length and the offsets of its numbers. Vp8Numbers overwrites bytes at those offsets, so switchTo
 * has to see the first packet of a new encoding before rewrite changes it.
 */
import type { Codec } from './sdp';

/** Whether a decoder can begin with the packet. */
export function beginsKeyFrame(codec: Codec, payload: Buffer): boolean {
  if (codec === 'opus') return true;
  return codec === 'VP8' ? beginsVp8KeyFrame(payload) : beginsH264KeyFrame(payload);
}

function beginsVp8KeyFrame(payload: Buffer): boolean {
  const descriptor = readVp8Descriptor(payload);
  const first = payload[descriptor?.length ?? 0];
  // The lowest bit of a VP8 frame's first byte is 0 in key frames. An unreadable header leaves
  // beginsFrame undefined, which gives false.
  return descriptor?.beginsFrame === true && first !== undefined && (first & 1) === 0;
}

const SLICE_OF_KEY_FRAME = 5;
const STREAM_PARAMETERS = 7;
const SEVERAL_UNITS = 24;
const PART_OF_UNIT = 28;

function beginsH264KeyFrame(payload: Buffer): boolean {
  const isKey = (header: number | undefined) =>
    header !== undefined && [SLICE_OF_KEY_FRAME, STREAM_PARAMETERS].includes(header & 0x1f);
  const type = (payload[0] ?? 0) & 0x1f;
  // The 0x80 bit marks the first part: 0x85 is a first part of type 5, 0x05 a later one.
  if (type === PART_OF_UNIT) return ((payload[1] ?? 0) & 0x80) !== 0 && isKey(payload[1]);
  if (type !== SEVERAL_UNITS) return isKey(payload[0]);
  // Units follow the first byte, each behind a two-byte size. In 78 0002 0910 0002 6742 00, at
  // goes from 1 to 5, where the header 0x67 has type 7.
  for (let at = 1; at + 2 < payload.length; at += 2 + payload.readUInt16BE(at)) {
    if (isKey(payload[at + 2])) return true;
  }
  return false;
}

/** The header in front of the data in VP8 packets. Decoders detect missing frames by its numbers. */
export interface Vp8Descriptor {
  length: number;
  beginsFrame: boolean;
  picture?: { at: number; number: number; isLong: boolean };
  baseLayer?: { at: number; number: number };
}

export function readVp8Descriptor(payload: Buffer): Vp8Descriptor | null {
  const first = payload[0];
  if (first === undefined) return null;
  // The mask covers the start bit and the partition index, so only the start of partition 0
  // matches.
  const descriptor: Vp8Descriptor = { length: 1, beginsFrame: (first & 0x17) === 0x10 };
  if (!(first & 0x80)) return descriptor;
  const present = payload[1] ?? 0;
  let at = 2;
  if (present & 0x80) {
    const number = payload[at] ?? 0;
    const isLong = (number & 0x80) !== 0;
    descriptor.picture = {
      at,
      isLong,
      number: isLong ? ((number & 0x7f) << 8) | (payload[at + 1] ?? 0) : number,
    };
    at += isLong ? 2 : 1;
  }
  if (present & 0x40) descriptor.baseLayer = { at, number: payload[at++] ?? 0 };
  if (present & 0x30) at++;
  // Bytes beyond the end were read as 0 above. This check discards such a result.
  return at > payload.length ? null : { ...descriptor, length: at };
}

/** Keeps a VP8 stream's numbers continuous while its packets come from different encodings of a track. */
export class Vp8Numbers {
  #pictureShift = 0;
  #baseLayerShift = 0;
  #lastPicture = 0;
  #lastBaseLayer = 0;

  /** The next packet begins another encoding. */
  switchTo(payload: Buffer): void {
    const { picture, baseLayer } = readVp8Descriptor(payload) ?? {};
    // After picture 2, a new encoding that begins at 500 gets the shift -497, so 500 goes out as
    // 3.
    if (picture) this.#pictureShift = this.#lastPicture + 1 - picture.number;
    if (baseLayer) this.#baseLayerShift = this.#lastBaseLayer + 1 - baseLayer.number;
  }

  /** Changes the payload in place. */
  rewrite(payload: Buffer): void {
    const { picture, baseLayer } = readVp8Descriptor(payload) ?? {};
    if (picture) {
      const number = (picture.number + this.#pictureShift) & 0x7fff;
      if (picture.isLong) payload.writeUInt16BE(0x8000 | number, picture.at);
      else payload[picture.at] = number & 0x7f;
      // A step of less than half the range counts as forward, also across the wrap. A late packet
      // must not move the last number back.
      if (((number - this.#lastPicture) & 0x7fff) < 0x4000) this.#lastPicture = number;
    }
    if (baseLayer) {
      const number = (baseLayer.number + this.#baseLayerShift) & 0xff;
      payload[baseLayer.at] = number;
      if (((number - this.#lastBaseLayer) & 0xff) < 0x80) this.#lastBaseLayer = number;
    }
  }
}

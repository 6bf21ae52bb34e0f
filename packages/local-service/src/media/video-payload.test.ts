/*
 * Feeds short hex payloads to beginsKeyFrame, and packets built in code to Vp8Numbers, whose
 * effect is read back with readVp8Descriptor. The renumbering test is one sequence on one object,
 * so its expectations rest on the calls before them.
 */
import { expect, it } from 'vitest';
import type { Codec } from './sdp';
import { beginsKeyFrame, readVp8Descriptor, Vp8Numbers } from './video-payload';

it.each<[string, Codec, string, boolean]>([
  ['a VP8 key frame', 'VP8', '1000', true],
  ['the same behind numbers', 'VP8', '90e0812305400000', true],
  ['a later part of one', 'VP8', '0000', false],
  ['another partition', 'VP8', '1100', false],
  ['a VP8 frame that needs others', 'VP8', '1001', false],
  ['a VP8 header without a picture', 'VP8', '90e08123', false],
  ['nothing', 'VP8', '', false],
  ['H.264 parameters', 'H264', '6742', true],
  ['an H.264 slice', 'H264', '4142', false],
  ['H.264 parameters among other units', 'H264', '78000209100002674200', true],
  ['the first part of an H.264 key frame', 'H264', '7c8500', true],
  ['the second part', 'H264', '7c0500', false],
  ['an H.264 packet that is cut off', 'H264', '78ff', false],
])('sees whether decoders can begin with %s', (_name, codec, payload, expected) => {
  expect(beginsKeyFrame(codec, Buffer.from(payload, 'hex'))).toBe(expected);
});

it('keeps the numbers of VP8 pictures continuous when the encoding changes', () => {
  const numbers = new Vp8Numbers();
  // 0xe0 announces a picture number, a base layer number and one more byte, so the descriptor
  // takes six bytes and one data byte follows. The picture number has its two-byte form even when
  // it is small.
  const packet = (picture: number, baseLayer: number) =>
    Buffer.from([0x90, 0xe0, 0x80 | (picture >> 8), picture & 0xff, baseLayer, 0, 0]);
  const rewrite = (payload: Buffer) => {
    numbers.rewrite(payload);
    const { picture, baseLayer } = readVp8Descriptor(payload) ?? {};
    return [picture?.number, baseLayer?.number];
  };
  // The highest picture number goes out as 1 here, and the wrapped 0 that follows it as 2.
  numbers.switchTo(packet(0x7fff, 255));
  const [[first = 0, firstBase = 0], [second]] = [rewrite(packet(0x7fff, 255)), rewrite(packet(0, 0))];
  expect(second).toBe(first + 1);
  // A late packet of the picture before changes nothing.
  expect(rewrite(packet(0x7fff, 255))).toEqual([first, firstBase]);
  numbers.switchTo(packet(500, 9));
  expect(rewrite(packet(500, 9))).toEqual([first + 2, firstBase + 2]);
  expect(rewrite(packet(501, 10))).toEqual([first + 3, firstBase + 3]);
});

/*
 * Checks reading and writing of media and control packets. Hand-made hex packets go through
 * readPacket and extensionOf, while control packets from the writing functions go back through
 * readControl, so both sides must agree on the layout.
 */
import { expect, it } from 'vitest';
import {
  extensionOf,
  keyFrameRequest,
  missingPackets,
  readControl,
  readPacket,
  senderReport,
  sequenceDistance,
} from './packets';

/** A header with the extension part, then the payload "hi" and three bytes of padding. */
function packetWith(profile: string, extensions: string): Buffer {
  const data = Buffer.from(extensions, 'hex');
  // The first byte, 0xb0, sets the padding flag 0x20 and the extension flag 0x10. The second,
  // 0xef, includes the marker bit 0x80.
  const header = Buffer.from(`b0ef1234000000010000000a${profile}`, 'hex');
  // The length counts words of four bytes, so the eight bytes used here give 2.
  const words = Buffer.from([0, data.length / 4]);
  return Buffer.concat([header, words, data, Buffer.from('hi'), Buffer.from([0, 0, 3])]);
}

it.each([
  ['one-byte', 'bede', '1161621031000000'],
  ['two-byte', '1000', '0102616200010231'],
])('reads header extensions in the %s form', (_name, profile, extensions) => {
  const packet = readPacket(packetWith(profile, extensions));
  expect(packet).toMatchObject({ sequence: 0x1234, timestamp: 1, ssrc: 10, marker: true });
  expect(packet?.payload.toString()).toBe('hi');
  expect(packet && extensionOf(packet, 1)?.toString()).toBe('ab');
  // The search has to pass both elements numbered 1 and the zero bytes, then stop at the end of
  // the data.
  expect(packet && extensionOf(packet, 4)).toBeNull();
});

it('refuses packets that are cut off', () => {
  const packet = packetWith('bede', '1161621031000000');
  // The packet has 29 bytes, the last five being payload and padding, so lengths 0 to 23 all cut
  // into the header or its extensions.
  for (let length = 0; length < packet.length - 5; length++) {
    expect(readPacket(packet.subarray(0, length))?.payload.length ?? 0).toBe(0);
  }
});

it('reads the reports that it writes, several in one packet', () => {
  const clock = { ssrc: 7, ntpSeconds: 1, ntpFraction: 2, timestamp: 3 };
  const data = [
    senderReport({ ...clock, packets: 4, bytes: 5 }),
    keyFrameRequest(8),
    missingPackets(9, [65535, 0]),
  ];
  expect(readControl(Buffer.concat(data))).toEqual([
    { type: 'clock', ...clock },
    { type: 'key frame', ssrc: 8 },
    { type: 'missing', ssrc: 9, sequences: [65535, 0] },
  ]);
});

it('reads missing packets that are named by their distance', () => {
  const data = missingPackets(9, [65534]);
  // Byte 14 begins the bit mask of the first entry. Bits 0 and 2 stand for distances 1 and 3, and
  // 65534 + 3 wraps to 1.
  data.writeUInt16BE(0b101, 14);
  expect(readControl(data)).toEqual([{ type: 'missing', ssrc: 9, sequences: [65534, 65535, 1] }]);
});

it('compares numbers that have begun again', () => {
  expect([sequenceDistance(2, 65535), sequenceDistance(65535, 2), sequenceDistance(5, 5)]).toEqual([
    3, -3, 0,
  ]);
});

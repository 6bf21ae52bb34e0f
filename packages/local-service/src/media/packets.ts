/** A received packet of sound or video. */
export interface MediaPacket {
  readonly sequence: number;
  readonly timestamp: number;
  readonly marker: boolean;
  readonly ssrc: number;
  /** Without padding; empty in packets that only probe the network. */
  readonly payload: Buffer;
  /**
   * Null if the packet's extension flag isn't set.
   */
  readonly extensions: Extensions | null;
}

interface Extensions {
  readonly data: Buffer;
  readonly isTwoByteForm: boolean;
}

const HEADER_LENGTH = 12;
const ONE_BYTE_PROFILE = 0xbede;

/**
 * Control and media packets are told apart by their second byte. In a media packet this byte holds
 * the marker and the payload type, so payload types 64 to 95 together with a marker would count as
 * control.
 */
export function isControl(packet: Buffer): boolean {
  const type = packet[1] ?? 0;
  return type >= 192 && type <= 223;
}

/**
 * The payload and extensions are views into `data`, not copies, so the buffer must stay unchanged
 * while the packet is in use. Returns null if the header, extensions or padding don't fit.
 */
export function readPacket(data: Buffer): MediaPacket | null {
  if (data.length < HEADER_LENGTH) return null;
  const flags = data[0] as number;
  // The low four bits count additional source numbers of four bytes each, which are skipped.
  let start = HEADER_LENGTH + 4 * (flags & 0x0f);
  let extensions: Extensions | null = null;
  if (flags & 0x10) {
    if (data.length < start + 4) return null;
    // The length excludes the four bytes in front of the extension data: with a start of 12 and a
    // length of 2, the end is 12 + 4 + 8 = 24. It may lie beyond the buffer; subarray then cuts
    // the data short, and the comparison of end and start below refuses the packet.
    const end = start + 4 + 4 * data.readUInt16BE(start + 2);
    extensions = {
      data: data.subarray(start + 4, end),
      isTwoByteForm: data.readUInt16BE(start) !== ONE_BYTE_PROFILE,
    };
    start = end;
  }
  // The last byte counts the padding including itself. In a packet of 29 bytes that ends with 3,
  // the payload ends before byte 26.
  const end = data.length - (flags & 0x20 ? (data.at(-1) as number) : 0);
  if (end < start) return null;
  return {
    sequence: data.readUInt16BE(2),
    timestamp: data.readUInt32BE(4),
    marker: ((data[1] as number) & 0x80) !== 0,
    ssrc: data.readUInt32BE(8),
    payload: data.subarray(start, end),
    extensions,
  };
}

/**
 * Returns a view of the first element with this number. A value that is cut off comes back
 * shorter.
 */
export function extensionOf({ extensions }: MediaPacket, number: number | undefined): Buffer | null {
  if (!extensions || number === undefined) return null;
  const { data, isTwoByteForm } = extensions;
  for (let at = 0; at < data.length; ) {
    const first = data[at++] as number;
    // A zero byte is filler without a length, in both forms.
    if (first === 0) continue;
    const id = isTwoByteForm ? first : first >> 4;
    // The one-byte form keeps the number and the length minus one in a single byte: 0x11 is number
    // 1 with two bytes. The two-byte form has a separate length byte, which must be passed before
    // the value is taken.
    const length = isTwoByteForm ? (data[at++] ?? 0) : (first & 0x0f) + 1;
    if (id === number) return data.subarray(at, at + length);
    at += length;
  }
  return null;
}

/**
 * Writes a plain header without extensions or padding. The numbers must already be wrapped to 16
 * and 32 bits, since Buffer's write methods throw when a value is out of range. The payload is
 * copied, so OutgoingTrack can rewrite it for one viewer without changing the received packet.
 */
export function writePacket(
  header: Pick<MediaPacket, 'sequence' | 'timestamp' | 'marker' | 'ssrc'> & { payloadType: number },
  payload: Buffer,
): Buffer {
  const packet = Buffer.allocUnsafe(HEADER_LENGTH + payload.length);
  packet[0] = 0x80;
  packet[1] = header.payloadType | (header.marker ? 0x80 : 0);
  packet.writeUInt16BE(header.sequence, 2);
  packet.writeUInt32BE(header.timestamp, 4);
  packet.writeUInt32BE(header.ssrc, 8);
  payload.copy(packet, HEADER_LENGTH);
  return packet;
}

/** How far the first sequence number is ahead of the second. The numbers restart after 65535. */
export function sequenceDistance(one: number, other: number): number {
  // The shifts keep the low 16 bits and read them as a signed number: 2 - 65535 = -65533 becomes
  // 3. Numbers exactly 32768 apart give -32768 in either order.
  return ((one - other) << 16) >> 16;
}

/** The parts of control packets that matter here. */
export type ControlPart =
  | { type: 'clock'; ssrc: number; ntpSeconds: number; ntpFraction: number; timestamp: number }
  | { type: 'key frame'; ssrc: number }
  | { type: 'missing'; ssrc: number; sequences: number[] };

const SENDER_REPORT = 200;
const RECEIVER_REPORT = 201;
const TRANSPORT_FEEDBACK = 205;
const PAYLOAD_FEEDBACK = 206;
/** Receivers ignore the reporter's number. */
const OUR_SSRC = 1;

export function readControl(data: Buffer): ControlPart[] {
  const parts: ControlPart[] = [];
  for (let at = 0; at + 4 <= data.length; ) {
    // The length field is one less than the number of words, so a part has at least four bytes and
    // the loop always advances.
    const length = 4 * (data.readUInt16BE(at + 2) + 1);
    const part = data.subarray(at, at + length);
    const format = (part[0] as number) & 0x1f;
    at += length;
    // Twelve bytes cover the header and two source numbers, which the feedback branches read
    // without another check.
    if (part.length < 12) continue;
    if (part[1] === SENDER_REPORT && part.length >= 20) {
      parts.push({
        type: 'clock',
        ssrc: part.readUInt32BE(4),
        ntpSeconds: part.readUInt32BE(8),
        ntpFraction: part.readUInt32BE(12),
        timestamp: part.readUInt32BE(16),
      });
    } else if (part[1] === PAYLOAD_FEEDBACK && format === 1) {
      parts.push({ type: 'key frame', ssrc: part.readUInt32BE(8) });
    } else if (part[1] === PAYLOAD_FEEDBACK && format === 4) {
      // This format lists its targets in entries of eight bytes after the first twelve, so one
      // part can request several key frames.
      for (let entry = 12; entry + 8 <= part.length; entry += 8) {
        parts.push({ type: 'key frame', ssrc: part.readUInt32BE(entry) });
      }
    } else if (part[1] === TRANSPORT_FEEDBACK && format === 1) {
      parts.push({ type: 'missing', ssrc: part.readUInt32BE(8), sequences: readMissing(part.subarray(12)) });
    }
  }
  return parts;
}

/** Each entry names one missing packet, and has one bit for each of the 16 packets after it. */
function readMissing(entries: Buffer): number[] {
  const sequences: number[] = [];
  for (let at = 0; at + 4 <= entries.length; at += 4) {
    const first = entries.readUInt16BE(at);
    const following = entries.readUInt16BE(at + 2);
    sequences.push(first);
    for (let bit = 0; bit < 16; bit++) {
      if (following & (1 << bit)) sequences.push((first + bit + 1) & 0xffff);
    }
  }
  return sequences;
}

export function keyFrameRequest(ssrc: number): Buffer {
  return controlPart(1, PAYLOAD_FEEDBACK, [OUR_SSRC, ssrc]);
}

export function missingPackets(ssrc: number, sequences: readonly number[]): Buffer {
  // Each number gets its own entry with an empty bit mask: 65535 becomes 0xffff0000.
  const entries = sequences.map((sequence) => sequence * 0x10000);
  return controlPart(1, TRANSPORT_FEEDBACK, [OUR_SSRC, ssrc, ...entries]);
}

export interface SenderReport {
  ssrc: number;
  ntpSeconds: number;
  ntpFraction: number;
  timestamp: number;
  packets: number;
  bytes: number;
}

export function senderReport(report: SenderReport): Buffer {
  const { ssrc, ntpSeconds, ntpFraction, timestamp, packets, bytes } = report;
  return controlPart(0, SENDER_REPORT, [ssrc, ntpSeconds, ntpFraction, timestamp, packets, bytes]);
}

export interface ReceptionReport {
  ssrc: number;
  /** Since the last report, in 1/256. */
  fractionLost: number;
  lost: number;
  /** The upper half counts how often the sequence numbers have restarted. */
  highestSequence: number;
  /** The middle 32 bits of the last sender report's time, and the time since its arrival in 1/65536 s. */
  lastSenderReport: number;
  delaySinceThen: number;
}

export function receiverReport(reports: readonly ReceptionReport[]): Buffer {
  // The second word holds the fraction in its top byte and the total in the other 24 bits: 64 and
  // 3 give 0x40000003. The mask also lets a negative total fit. The zero fills the place of the
  // jitter.
  const words = reports.flatMap((report) => [
    report.ssrc,
    report.fractionLost * 0x1000000 + (report.lost & 0xffffff),
    report.highestSequence,
    0,
    report.lastSenderReport,
    report.delaySinceThen,
  ]);
  // The count shares a byte with the version and has five bits, so at most 31 reports fit.
  return controlPart(reports.length, RECEIVER_REPORT, [OUR_SSRC, ...words]);
}

/** The total bitrate that the sender may use. */
export function bitrateLimit(bitsPerSecond: number, ssrcs: readonly number[]): Buffer {
  // The mantissa has 18 bits, so the exponent is the smallest that makes the rate fit: 1,000,000
  // needs exponent 2 and mantissa 250,000. A rate of zero gives minus infinity here, which becomes
  // exponent 0.
  const exponent = Math.max(0, Math.ceil(Math.log2(bitsPerSecond / 0x3ffff)));
  const mantissa = Math.floor(bitsPerSecond / 2 ** exponent);
  const amount = ssrcs.length * 0x1000000 + exponent * 0x40000 + mantissa;
  return controlPart(15, PAYLOAD_FEEDBACK, [OUR_SSRC, 0, REMB, amount, ...ssrcs]);
}

const REMB = Buffer.from('REMB').readUInt32BE(0);

/**
 * Writes the header that all control packets share. The length field excludes the header word,
 * which is why it equals the number of words.
 */
function controlPart(format: number, type: number, words: readonly number[]): Buffer {
  const part = Buffer.allocUnsafe(4 + 4 * words.length);
  part[0] = 0x80 | format;
  part[1] = type;
  part.writeUInt16BE(words.length, 2);
  words.forEach((word, index) => {
    // Wraps negative and oversized values to 32 bits, where writeUInt32BE would throw. The
    // timestamps from OutgoingTrack.forwardClock rely on this, because their shift is added
    // without wrapping.
    part.writeUInt32BE(word >>> 0, 4 + 4 * index);
  });
  return part;
}

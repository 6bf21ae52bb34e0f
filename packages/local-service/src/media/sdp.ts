/** The transport part of one side's description. */
export interface TransportDescription {
  ufrag: string;
  password: string;
  fingerprint: string;
  setup: string;
  /** Only complete in the service's own descriptions. */
  candidates: readonly string[];
}

export interface Section {
  kind: string;
  port: number;
  /** Without the leading "a=". */
  attributes: readonly string[];
}

/**
 * The names serve as keys of the tables below and appear literally in "rtpmap" lines, so a new
 * codec needs an entry in each table.
 */
export type Codec = 'opus' | 'VP8' | 'H264';

export const MAX_MESSAGE_SIZE = 256 * 1024;
const CLOCK_RATES = { opus: '48000/2', VP8: '90000', H264: '90000' };
const PARAMETERS = {
  opus: 'minptime=10;useinbandfec=1;usedtx=1',
  VP8: null,
  H264: 'level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f',
};
/** Payload numbers in the service's offers. */
export const PAYLOAD_TYPES = { opus: 111, VP8: 96, H264: 102 };
/**
 * These let the receiver ask for lost packets and key frames, and state a bitrate limit.
 */
const VIDEO_FEEDBACK = ['nack', 'nack pli', 'ccm fir', 'goog-remb'];

export const MID_EXTENSION = 'urn:ietf:params:rtp-hdrext:sdes:mid';
export const RID_EXTENSION = 'urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id';
export const LEVEL_EXTENSION = 'urn:ietf:params:rtp-hdrext:ssrc-audio-level';
const EXTENSIONS = [MID_EXTENSION, RID_EXTENSION, LEVEL_EXTENSION];

/**
 * Cuts the text before each media line and drops the session part in front, so session attributes
 * such as "group" don't show up in any section. "m=video 9 ..." yields the kind "video" and port
 * 9.
 */
export function readSections(sdp: string): Section[] {
  return sdp
    .split(/^m=/m)
    .slice(1)
    .map((text) => {
      const [first = '', ...lines] = text.split(/\r?\n/);
      const [kind = '', port] = first.split(' ');
      const attributes = lines.filter((line) => line.startsWith('a=')).map((line) => line.slice(2));
      return { kind, port: Number(port), attributes };
    });
}

/** The values of all attributes with the name, such as the mappings of "rtpmap". */
export function valuesOf({ attributes }: Section, name: string): string[] {
  // The colon keeps longer names with the same beginning out. Flags such as "inactive" have no
  // colon and must be looked up in `attributes` directly.
  return attributes.filter((one) => one.startsWith(`${name}:`)).map((one) => one.slice(name.length + 1));
}

export function midOf(section: Section): string {
  return valuesOf(section, 'mid')[0] ?? '';
}

/** Whether the client sends something in this section of its offer. */
export function isSending({ port, attributes }: Section): boolean {
  // A section without a direction counts as sending, since SDP then assumes "sendrecv".
  return port !== 0 && !attributes.includes('inactive') && !attributes.includes('recvonly');
}

/** The numbers under which the client sends header extensions; they hold for the whole connection. */
export function extensionNumbers(sections: readonly Section[]): Map<string, number> {
  // "3 urn:..." becomes the pair of URI and 3. If sections disagree about a URI, the last one
  // wins.
  const entries = sections
    .flatMap((section) => valuesOf(section, 'extmap'))
    .map((value) => value.split(' '))
    .map(([number = '', name = '']) => [name, Number.parseInt(number, 10)] as const);
  return new Map(entries);
}

export function readTransport(sdp: string): TransportDescription {
  // Takes the first match in the whole text, at session level or in a section. This suits bundled
  // descriptions, whose sections share one transport.
  const value = (name: string) => new RegExp(`^a=${name}:(.*?)\\r?$`, 'm').exec(sdp)?.[1] ?? '';
  return {
    ufrag: value('ice-ufrag'),
    password: value('ice-pwd'),
    fingerprint: value('fingerprint'),
    setup: value('setup'),
    candidates: [...sdp.matchAll(/^a=(candidate:.*?)\r?$/gm)].map(([, candidate = '']) => candidate),
  };
}

/**
 * The description of a client for the native connection. It always has one sound section, which carries the packets of
 * all tracks, and one for data.
 */
export function simplifiedDescription(client: TransportDescription): string {
  // The mids in the group line have to equal those of the two sections. The client's candidates
  // are left out of this text.
  return text([
    ...sessionLines(1, ['d', 'm']),
    ...transportLines({ ...client, candidates: [] }),
    'm=application 9 UDP/DTLS/SCTP webrtc-datachannel',
    'c=IN IP4 0.0.0.0',
    'a=mid:d',
    'a=sctp-port:5000',
    `a=max-message-size:${MAX_MESSAGE_SIZE}`,
    `m=audio 9 UDP/TLS/RTP/SAVPF ${PAYLOAD_TYPES.opus}`,
    'c=IN IP4 0.0.0.0',
    'a=mid:m',
    'a=sendrecv',
    'a=rtcp-mux',
    `a=rtpmap:${PAYLOAD_TYPES.opus} opus/48000/2`,
  ]);
}

/** Accepts the tracks that a client offers to send, each in the codec that `codecOf` returns for its section. */
export function answerFor(
  offer: readonly Section[],
  server: TransportDescription,
  codecOf: (mid: string) => Codec | undefined,
): string {
  // Data sections pass because their payload type is 0, not undefined. Media sections fail when
  // the client doesn't offer a usable form of the codec.
  const isAccepted = (section: Section) => section.port !== 0 && payloadTypeOf(section) !== undefined;
  // Sections without a known track are still answered, in a default codec for their kind.
  const codecFor = (section: Section) =>
    codecOf(midOf(section)) ?? (section.kind === 'audio' ? 'opus' : 'VP8');
  const payloadTypeOf = (section: Section) =>
    section.kind === 'application' ? 0 : offeredPayloadType(section, codecFor(section));

  // Yields one section for each offered one, in the same order, because the client pairs them by
  // position. Refused sections are therefore closed, not omitted.
  const sections = offer.flatMap((section) => {
    const mid = midOf(section);
    if (!isAccepted(section)) return closedSection(mid, section.kind);
    if (section.kind === 'application') return dataSection(mid, server);
    // "q send" and "h send" become "q" and "h", which are answered as "a=rid:q recv", "a=rid:h
    // recv" and "a=simulcast:recv q;h".
    const rids = valuesOf(section, 'rid').map((value) => value.split(' ')[0] ?? '');
    // The values keep the client's own numbers, the same ones that `extensionNumbers` reads from
    // the offer.
    const extensions = valuesOf(section, 'extmap').filter((value) =>
      EXTENSIONS.includes(value.split(' ')[1] ?? ''),
    );
    const payloadType = payloadTypeOf(section) ?? 0;
    return [
      ...mediaLines(mid, section.kind, payloadType, isSending(section) ? 'recvonly' : 'inactive'),
      ...transportLines(server),
      ...codecLines(codecFor(section), payloadType),
      ...extensions.map((value) => `a=extmap:${value}`),
      ...rids.map((rid) => `a=rid:${rid} recv`),
      ...(rids.length > 0 ? [`a=simulcast:recv ${rids.join(';')}`] : []),
    ];
  });
  return text([...sessionLines(1, offer.filter(isAccepted).map(midOf)), ...sections]);
}

export interface OfferedTrack {
  codec: Codec;
  ssrc: number;
  streamId: string;
  trackId: string;
}

/** A section of the service's offers. Without a track it stays closed until it is reused. */
export interface OfferedSection {
  mid: string;
  kind: 'audio' | 'video';
  track: OfferedTrack | null;
}

/** Offers data channels and the tracks that a client receives. */
export function offerOf(
  version: number,
  server: TransportDescription,
  sections: readonly OfferedSection[],
): string {
  // Mid 0 is reserved for the data section, so no track may use it.
  const open = sections.filter(({ track }) => track).map(({ mid }) => mid);
  return text([
    ...sessionLines(version, ['0', ...open]),
    ...dataSection('0', server),
    ...sections.flatMap(({ mid, kind, track }) => {
      if (!track) return closedSection(mid, kind);
      // Tracks with the same codec share a payload number; their SSRCs tell them apart.
      const payloadType = PAYLOAD_TYPES[track.codec];
      return [
        ...mediaLines(mid, kind, payloadType, 'sendonly'),
        `a=msid:${track.streamId} ${track.trackId}`,
        ...transportLines(server),
        ...codecLines(track.codec, payloadType),
        `a=ssrc:${track.ssrc} cname:${track.streamId}`,
      ];
    }),
  ]);
}

/** For H.264 this is the baseline profile, which every browser can decode. */
function offeredPayloadType(section: Section, codec: Codec): number | undefined {
  const parameters = valuesOf(section, 'fmtp');
  // The slash makes the codec name match in full, and case is ignored. For H.264, the payload
  // type's own "fmtp" line must name both mode 1 and a 42e0 profile; without such a line it is
  // passed over.
  return valuesOf(section, 'rtpmap')
    .filter((value) => value.split(' ')[1]?.toLowerCase().startsWith(`${codec.toLowerCase()}/`))
    .map((value) => Number.parseInt(value, 10))
    .find((payloadType) => {
      if (codec !== 'H264') return true;
      const own = parameters.find((value) => value.startsWith(`${payloadType} `)) ?? '';
      return own.includes('packetization-mode=1') && /profile-level-id=42e0/i.test(own);
    });
}

function sessionLines(version: number, mids: readonly string[]): string[] {
  return [
    'v=0',
    `o=- 1 ${version} IN IP4 127.0.0.1`,
    's=-',
    't=0 0',
    `a=group:BUNDLE ${mids.join(' ')}`,
    'a=msid-semantic: WMS *',
  ];
}

/**
 * The end of candidates is declared only if there are some. With an empty list, the other side can
 * still be sent candidates later.
 */
function transportLines({ ufrag, password, fingerprint, setup, candidates }: TransportDescription): string[] {
  return [
    `a=ice-ufrag:${ufrag}`,
    `a=ice-pwd:${password}`,
    `a=fingerprint:${fingerprint}`,
    `a=setup:${setup}`,
    ...candidates.map((candidate) => `a=${candidate}`),
    ...(candidates.length > 0 ? ['a=end-of-candidates'] : []),
  ];
}

/**
 * Port 9 is a placeholder, as ICE finds the real address. Naming a single payload type leaves the
 * other side no choice of codec.
 */
function mediaLines(mid: string, kind: string, payloadType: number, direction: string): string[] {
  return [
    `m=${kind} 9 UDP/TLS/RTP/SAVPF ${payloadType}`,
    'c=IN IP4 0.0.0.0',
    `a=mid:${mid}`,
    `a=${direction}`,
  ];
}

/**
 * Port 0 marks the section as refused or ended, while its line still holds its place among the
 * others.
 */
function closedSection(mid: string, kind: string): string[] {
  return [`m=${kind} 0 UDP/TLS/RTP/SAVPF 0`, 'c=IN IP4 0.0.0.0', `a=mid:${mid}`, 'a=inactive'];
}

function dataSection(mid: string, server: TransportDescription): string[] {
  return [
    'm=application 9 UDP/DTLS/SCTP webrtc-datachannel',
    'c=IN IP4 0.0.0.0',
    `a=mid:${mid}`,
    ...transportLines(server),
    'a=sctp-port:5000',
    `a=max-message-size:${MAX_MESSAGE_SIZE}`,
  ];
}

/**
 * VP8 has no parameters and gets no "fmtp" line; opus gets no feedback lines.
 */
function codecLines(codec: Codec, payloadType: number): string[] {
  const parameters = PARAMETERS[codec];
  return [
    'a=rtcp-mux',
    'a=rtcp-rsize',
    `a=rtpmap:${payloadType} ${codec}/${CLOCK_RATES[codec]}`,
    ...(parameters ? [`a=fmtp:${payloadType} ${parameters}`] : []),
    ...(codec === 'opus' ? [] : VIDEO_FEEDBACK.map((feedback) => `a=rtcp-fb:${payloadType} ${feedback}`)),
  ];
}

/**
 * SDP ends every line with CRLF, including the last.
 */
function text(lines: readonly string[]): string {
  return `${lines.join('\r\n')}\r\n`;
}

/*
 * Feeds session descriptions through the builders and reads the results back with the same parser,
 * so both directions are checked together. One test answers a client's offer, the other builds an
 * offer of the service.
 */
import { expect, it } from 'vitest';
import { answerFor, isSending, midOf, offerOf, readSections, readTransport, valuesOf } from './sdp';

const server = {
  ufrag: 'abcd',
  password: 'secret',
  fingerprint: 'sha-256 AA:BB',
  setup: 'active',
  candidates: ['candidate:1 1 UDP 1 127.0.0.1 4000 typ host'],
};

/**
 * Of the three H.264 variants only 104 fits: 102 has another profile and 103 another packetization
 * mode. The line ends are turned into CRLF, as in real descriptions.
 */
const OFFER = `v=0
a=group:BUNDLE 0 1 2
m=application 9 UDP/DTLS/SCTP webrtc-datachannel
a=ice-ufrag:client
a=ice-pwd:word
a=fingerprint:sha-256 CC
a=setup:actpass
a=mid:0
m=video 9 UDP/TLS/RTP/SAVPF 96 97 102 103 104
a=mid:1
a=extmap:3 urn:ietf:params:rtp-hdrext:sdes:mid
a=extmap:4 http://www.webrtc.org/experiments/rtp-hdrext/abs-send-time
a=sendonly
a=msid:- camera
a=rtpmap:96 VP8/90000
a=rtpmap:97 rtx/90000
a=rtpmap:102 H264/90000
a=fmtp:102 packetization-mode=1;profile-level-id=42001f
a=rtpmap:103 H264/90000
a=fmtp:103 packetization-mode=0;profile-level-id=42e01f
a=rtpmap:104 H264/90000
a=fmtp:104 packetization-mode=1;profile-level-id=42e01f
a=rid:q send
a=rid:h send
m=audio 0 UDP/TLS/RTP/SAVPF 111
a=mid:2
a=inactive
a=rtpmap:111 opus/48000/2
`.replaceAll('\n', '\r\n');

it.each([
  ['VP8', '96'],
  ['H264', '104'],
] as const)('accepts one codec, %s, and the encodings of a track', (codec, payloadType) => {
  // The audio section gets no codec here and falls back to opus, but its port 0 still keeps it
  // closed.
  const answer = answerFor(readSections(OFFER), server, (mid) => (mid === '1' ? codec : undefined));
  const [data, video, audio] = readSections(answer);
  expect([data, video, audio].map((section) => section && midOf(section))).toEqual(['0', '1', '2']);
  // Mid 2 is missing because closed sections don't belong to the bundle.
  expect(answer).toContain('a=group:BUNDLE 0 1\r\n');
  expect(video && valuesOf(video, 'rtpmap')).toEqual([`${payloadType} ${codec}/90000`]);
  expect(video && valuesOf(video, 'extmap')).toEqual(['3 urn:ietf:params:rtp-hdrext:sdes:mid']);
  expect(video?.attributes).toContain('recvonly');
  expect(video?.attributes).toContain('simulcast:recv q;h');
  expect(audio?.port).toBe(0);
  expect(readTransport(answer)).toMatchObject({ ufrag: 'abcd', setup: 'active' });
});

it('offers tracks, and closes the sections of those that have ended', () => {
  const track = { codec: 'opus', ssrc: 5, streamId: 'PA_1|TR_1', trackId: 'TR_1' } as const;
  const offer = offerOf(2, server, [
    { mid: '1', kind: 'video', track: null },
    { mid: '2', kind: 'audio', track },
  ]);
  // Mid 0 is the data section, which is added without being listed. Mid 1 has no track and is left
  // out.
  expect(offer).toContain('a=group:BUNDLE 0 2\r\n');
  const [, ended, open] = readSections(offer);
  expect(ended && [ended.port, isSending(ended)]).toEqual([0, false]);
  expect(open && valuesOf(open, 'msid')).toEqual(['PA_1|TR_1 TR_1']);
});

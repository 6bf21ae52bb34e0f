// Measures the media server with rooms of 2 to 8 people who all speak and show themselves:
//   npx tsx packages/local-service/benchmarks/media-rooms.ts
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  AddTrackRequest,
  SessionDescription,
  SignalRequest,
  SignalResponse,
  TrackSource,
  TrackType,
} from '@livekit/protocol';
import { WebSocket } from 'ws';
import { startLocalService } from '../src/index';
import {
  NativeConnection,
  releaseNativeConnections,
  useNativeConnections,
} from '../src/media/native-connection';
import { readPacket, writePacket } from '../src/media/packets';
import { LEVEL_EXTENSION, MID_EXTENSION, readTransport, type TransportDescription } from '../src/media/sdp';

const ROOM_SIZES = [2, 4, 8];
const WARM_UP = 3000;
const DURATION = 10_000;

/** As a page sends them: 50 packets a second of sound, and 1.4 Mbit/s of pictures in 160 packets. */
const TRACKS = [
  { mid: '1', type: TrackType.AUDIO, source: TrackSource.MICROPHONE, interval: 20, packets: 1, bytes: 100 },
  { mid: '2', type: TrackType.VIDEO, source: TrackSource.CAMERA, interval: 31.25, packets: 5, bytes: 1100 },
];
/**
 * A picture comes every 31.25 ms, so a key frame comes about every 0.94 seconds.
 */
const FRAMES_BETWEEN_KEY_FRAMES = 30;

interface Usage {
  cpu: number;
  memory: number;
}

/** The service has a process of its own, so that the clients' work isn't counted. */
async function serve(dataFolder: string): Promise<void> {
  const running = await startLocalService({ dataFolder, port: 0 });
  // Two kinds of question arrive here: one with a room is answered with a token for each person,
  // one without it with the resources used so far. Answers carry no mark of their question, so the
  // parent must ask one at a time.
  process.on('message', async ({ room, size }: { room?: string; size: number }) => {
    if (room !== undefined) {
      const grant = { room, name: '', sources: ['microphone', 'camera'] as const };
      const identities = Array.from({ length: size }, (_, index) => `person ${index}`);
      process.send?.(identities.map((identity) => running.service.media.token({ ...grant, identity })));
      return;
    }
    const { user, system } = process.cpuUsage();
    // Processor time is a running total in milliseconds, so only the difference between two
    // answers means something.
    process.send?.({ cpu: (user + system) / 1000, memory: process.memoryUsage.rss() } satisfies Usage);
  });
  process.on('disconnect', () => void running.close());
  process.send?.(running.origin);
}

/**
 * One person in a room, with one connection for sending and another for receiving. Joining leads
 * to an offer for the publisher, and its answer starts the tracks; offers from the service are for
 * the subscriber and get an answer back. The fields sent and delays are counters that measure()
 * resets after the warm-up.
 */
class Client {
  sent = 0;
  readonly delays: number[] = [];
  readonly #socket: WebSocket;
  readonly #publisher = new NativeConnection('offer', { control() {}, lost() {} });
  readonly #subscriber = new NativeConnection('answer', {
    control() {},
    lost() {},
    packet: (data) => {
      const payload = readPacket(data)?.payload;
      // The sender wrote its clock into the last eight bytes. All clients live in one process and
      // share that clock, so the difference is the true delay in milliseconds.
      if (payload) this.delays.push(performance.now() - payload.readDoubleBE(payload.length - 8));
    },
  });
  #timers: NodeJS.Timeout[] = [];

  constructor(origin: string, token: string) {
    // Replacing only the first "http" also turns "https" into "wss".
    this.#socket = new WebSocket(`${origin.replace('http', 'ws')}/rtc?access_token=${token}`);
    this.#socket.on('message', (data) => void this.#receive(SignalResponse.fromBinary(data as Buffer)));
  }

  close(): void {
    for (const timer of this.#timers) clearInterval(timer);
    this.#socket.close();
    this.#publisher.close();
    this.#subscriber.close();
  }

  #send(message: SignalRequest['message']): void {
    this.#socket.send(new SignalRequest({ message }).toBinary());
  }

  async #receive({ message }: SignalResponse): Promise<void> {
    if (message.case === 'join') await this.#publish();
    if (message.case === 'answer') {
      const { sdp } = message.value;
      this.#publisher.describeClient(sdp);
      // Unlike an offer, an answer names all the service's candidates.
      for (const candidate of readTransport(sdp).candidates) this.#publisher.addCandidate(candidate);
      this.#timers = TRACKS.map((track) => this.#play(track));
    }
    if (message.case === 'offer') {
      const { id, sdp } = message.value;
      this.#subscriber.describeClient(sdp);
      const answer = transportText(await this.#subscriber.local);
      this.#send({ case: 'answer', value: new SessionDescription({ type: 'answer', id, sdp: answer }) });
    }
    if (message.case === 'trickle') {
      this.#subscriber.addCandidate(JSON.parse(message.value.candidateInit).candidate);
    }
  }

  async #publish(): Promise<void> {
    // The tracks are announced before the offer, and each cid returns in the offer as the msid,
    // which ties a media section to its track.
    for (const { mid, type, source } of TRACKS) {
      this.#send({ case: 'addTrack', value: new AddTrackRequest({ cid: `track${mid}`, type, source }) });
    }
    const sections = TRACKS.map(({ mid, type }) => {
      const kind = type === TrackType.AUDIO ? 'audio' : 'video';
      const codec = type === TrackType.AUDIO ? '111 opus/48000/2' : '96 VP8/90000';
      return `m=${kind} 9 UDP/TLS/RTP/SAVPF 96
a=mid:${mid}
a=sendonly
a=msid:- track${mid}
a=extmap:1 ${MID_EXTENSION}
a=extmap:2 ${LEVEL_EXTENSION}
a=rtpmap:${codec}
`;
    });
    const sdp = transportText(await this.#publisher.local) + sections.join('');
    this.#send({ case: 'offer', value: new SessionDescription({ type: 'offer', id: 1, sdp }) });
  }

  #play({ mid, type, interval, packets, bytes }: (typeof TRACKS)[number]): NodeJS.Timeout {
    const start = performance.now();
    let frame = 0;
    let sequence = 0;
    const playFrame = () => {
      for (let part = 0; part < packets; part++) {
        const payload = Buffer.alloc(bytes);
        // These two bytes imitate the start of a VP8 payload: 0x10 marks the first packet of a
        // picture, and a zero low bit in the next byte marks a key frame. In sound packets they
        // are mere filling.
        payload[0] = part === 0 ? 0x10 : 0;
        payload[1] = frame % FRAMES_BETWEEN_KEY_FRAMES === 0 ? 0 : 1;
        payload.writeDoubleBE(performance.now(), bytes - 8);
        const isSound = type === TrackType.AUDIO;
        // Timestamps count in the codec's clock: 20 ms at 48 kHz are 960 ticks, and 31.25 ms at 90
        // kHz are 2812 after rounding down. The sequence number has 16 bits and wraps to 0 after
        // 65535.
        const header = { sequence: sequence++ & 0xffff, timestamp: frame * (isSound ? 960 : 2812) };
        const marker = part === packets - 1;
        const ssrc = 1000 + Number(mid);
        const packet = writePacket({ ...header, marker, ssrc, payloadType: isSound ? 111 : 96 }, payload);
        this.#publisher.send(withExtensions(packet, mid));
        this.sent++;
      }
      frame++;
    };
    // Timers fire late on a busy machine, but the number of packets has to be right.
    return setInterval(() => {
      // Sends every frame that is due by now, not one for each tick. If the timer first fires
      // after 100 ms, sound catches up with the frames due at 0, 20, 40, 60 and 80 ms.
      while (start + frame * interval < performance.now()) playFrame();
    }, interval / 2);
  }
}

/** The section's name, and a loudness. */
function withExtensions(packet: Buffer, mid: string): Buffer {
  // 0xbede announces one-byte extension headers, followed by a length of one 32-bit word. 0x10 and
  // 0x20 introduce one byte each for the ids 1 and 2, which must match the extmap lines of the
  // offer. The name has to be a single character.
  const extensions = Buffer.from([0xbe, 0xde, 0, 1, 0x10, mid.charCodeAt(0), 0x20, 0x90]);
  // Works on a copy of the fixed 12 bytes, so the given packet stays unchanged. The new first byte
  // is version 2 with the extension bit set.
  const header = Buffer.from(packet.subarray(0, 12));
  header[0] = 0x90;
  return Buffer.concat([header, extensions, packet.subarray(12)]);
}

/**
 * The text ends with a line break with or without candidates, so that media sections can be
 * appended directly.
 */
function transportText({ ufrag, password, fingerprint, setup, candidates }: TransportDescription): string {
  return `v=0
a=ice-ufrag:${ufrag}
a=ice-pwd:${password}
a=fingerprint:${fingerprint}
a=setup:${setup}
${candidates.map((candidate) => `a=${candidate}\n`).join('')}`;
}

async function measure(): Promise<void> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-benchmark-'));
  // Starts this same file again; the folder given as an argument makes its last line choose
  // serve() instead of measure().
  const child = fork(fileURLToPath(import.meta.url), [dataFolder], { execArgv: ['--import', 'tsx'] });
  // Takes the next message as the answer, so calls must not overlap. Without a question it just
  // waits, as for the origin that the service sends once it runs.
  const ask = async <T>(question?: object): Promise<T> => {
    if (question) child.send(question);
    return (await once(child, 'message'))[0];
  };
  const origin = await ask<string>();
  await useNativeConnections();
  for (const size of ROOM_SIZES) {
    const tokens = await ask<string[]>({ room: `room of ${size}`, size });
    const clients = tokens.map((token) => new Client(origin, token));
    await new Promise((resolve) => setTimeout(resolve, WARM_UP));
    // Forgets the warm-up, during which connections were still being made. The array is emptied in
    // place because each client keeps adding to the same one.
    for (const client of clients) Object.assign(client, { sent: 0 }).delays.length = 0;
    // The elements are evaluated in order, here and after the pause: the usage arrives first, then
    // the clock is read. Both ends thus lag by one answer, and the span fits the usage.
    const [before, start] = [await ask<Usage>({}), performance.now()];
    await new Promise((resolve) => setTimeout(resolve, DURATION));
    const [after, seconds] = [await ask<Usage>({}), (performance.now() - start) / 1000];
    // An average over the room would hide a single client that received nothing.
    if (clients.some((client) => client.delays.length === 0)) {
      throw new Error(`Nothing has reached somebody in the room of ${size}.`);
    }
    const sent = clients.reduce((sum, client) => sum + client.sent, 0);
    const delays = clients.flatMap((client) => client.delays).sort((one, other) => one - other);
    const delay = (share: number) => `${(delays[Math.floor(share * delays.length)] ?? 0).toFixed(1)} ms`;
    const percent = (share: number) => `${(100 * share).toFixed(0)} %`;
    // 5000 ms of processor time in 10 seconds print as 50 % of a core. Each packet should reach
    // everybody but its sender, so delivery is measured against sent * (size - 1): four people
    // send about 840 packets a second, and 2520 should go out.
    console.log(
      `${size} people: ${percent((after.cpu - before.cpu) / 1000 / seconds)} of a core,`,
      `${(sent / seconds).toFixed(0)} packets/s in, ${(delays.length / seconds).toFixed(0)} out,`,
      `${percent(delays.length / (sent * (size - 1)))} delivered, delay ${delay(0.5)}, at times ${delay(0.95)},`,
      `${(after.memory / 1024 / 1024).toFixed(0)} MB`,
    );
    // The room has to be empty before the next one starts, or its packets would count in the next
    // measurement.
    for (const client of clients) client.close();
  }
  releaseNativeConnections();
  // Disconnecting makes the child close its service. The folder is removed only after the child
  // has exited, since until then it may still be using the files.
  child.disconnect();
  await once(child, 'exit');
  rmSync(dataFolder, { recursive: true, force: true });
}

void (process.argv[2] ? serve(process.argv[2]) : measure());

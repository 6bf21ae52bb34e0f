// @vitest-environment jsdom
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { RealtimeClient } from '../core/realtime-client';
import type { CallSignal } from '../core/realtime-events';
import { Line } from '../testing/line';
import { register, TestService } from '../testing/local-service';
import { DirectCallController, type DirectCallServices } from './direct-call-controller';
import type { CallMedia } from './running-call';

/** Connected as soon as an offer and its answer have got through. */
const media = {
  prepare() {},
  microphone: () => ({ stream: null, open: async () => {}, setEnabled() {}, close() {} }),
  connection({ send, onConnected }: Parameters<CallMedia['connection']>[0]) {
    const peer = {
      isConnected: false,
      takeNewOffer: () => false,
      offer: async () => send({ description: { type: 'offer', sdp: '' } }),
      receive({ description }: CallSignal) {
        // Only an offer is answered, so the exchange ends after two messages.
        if (description?.type === 'offer') send({ description: { type: 'answer', sdp: '' } });
        peer.isConnected = true;
        onConnected();
      },
      replaceTrack: async () => {},
      reset() {},
      close() {},
      // Doesn't wait, but reports the state at the moment of the call.
      waitUntilConnected: async () => peer.isConnected,
    };
    return peer;
  },
  playback: () => ({ play: async () => {}, setGameMode() {}, close() {} }),
} satisfies CallMedia;

/**
 * One person in a call, with a line, a realtime client and a call controller of their own, so that
 * one side can be cut off while the other stays connected.
 */
class Side {
  readonly realtime: RealtimeClient;
  readonly calls: DirectCallController;
  /**
   * Collects every status the controller changes to, so a brief one is still found later.
   */
  private readonly statuses = new Set<string>();
  private readonly stop: () => void;

  constructor(
    readonly line: Line,
    token: string,
  ) {
    // Connects through the line rather than directly to the service, which lets a test cut this
    // side off.
    this.realtime = new RealtimeClient(`${line.origin}/ws`, { recordSignaling() {} });
    const trace = { snapshot: () => ({}), nextAttempt: () => ({}), stageDuration: () => 0 };
    this.calls = new DirectCallController({
      realtime: this.realtime,
      callsApi: { getIceServers: async () => ({ iceServers: [] }) },
      telemetry: { startTrace: () => trace, finishTrace() {}, record() {} },
      platform: {
        getInputSettings: () => ({ microphoneActivationMode: 'automatic' }),
        onInputSettingsChanged: () => () => {},
      },
      media,
    } as unknown as DirectCallServices);
    // Subscribed before the controller starts and the client connects, so that no change is
    // missed.
    this.calls.state.subscribe(({ status }) => this.statuses.add(status));
    this.stop = this.calls.start();
    this.realtime.connect(token);
  }

  async reaches(status: string): Promise<void> {
    // Passes at once if the status was reached earlier, even if another has followed; otherwise it
    // gives up after 30 seconds.
    await vi.waitFor(() => expect(this.statuses).toContain(status), 30_000);
  }

  close(): void {
    this.stop();
    this.realtime.disconnect();
    this.line.close();
  }
}

let service: TestService;

beforeAll(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  // All the cases share this service and run concurrently.
  service = await TestService.start();
});
afterAll(() => service.remove());

interface Call {
  anna: Side;
  boris: Side;
  ring(): Promise<void>;
  talk(): Promise<void>;
}

/** Anna calls Boris. */
test.concurrent.each<[string, string, (call: Call) => Promise<unknown>]>([
  [
    'the call begins',
    'connected',
    async ({ anna, boris, ring }) => {
      // Comes before ring(), which waits until Boris sees the call. What Anna sends must therefore
      // still get through.
      anna.line.die('answers');
      await ring();
      await anna.line.change();
      await boris.calls.accept();
    },
  ],
  [
    'the other side answers',
    'connected',
    async ({ anna, boris, ring }) => {
      await ring();
      // Unlike in the case above, Boris accepts while Anna is still cut off; her line changes only
      // afterwards.
      anna.line.die();
      await boris.calls.accept();
      await anna.line.change();
    },
  ],
  [
    'the user answers',
    'connected',
    async ({ boris, ring }) => {
      await ring();
      boris.line.die();
      // Awaited before the line changes, so accepting has to settle without a network.
      await boris.calls.accept();
      await boris.line.change();
    },
  ],
  [
    'the user declines',
    'ended',
    async ({ boris, ring }) => {
      await ring();
      boris.line.die();
      // Declined on a dead line, yet Anna has to reach the end of the call as well.
      boris.calls.reject();
      await boris.line.change();
    },
  ],
  [
    'the user hangs up',
    'ended',
    async ({ anna, talk }) => {
      await talk();
      anna.line.die();
      anna.calls.end();
      await anna.line.change();
    },
  ],
  [
    'the user gives up before the service has answered',
    'ended',
    async ({ anna, ring }) => {
      anna.line.die('answers');
      await ring();
      // Boris is already ringing here, although Anna hangs up on a line that died before she
      // called.
      anna.calls.end();
      await anna.line.change();
    },
  ],
])('nothing is lost with a network that dies when %s', async (_, status, play) => {
  // Each case registers two people of its own, so concurrent calls don't meet.
  const people = await Promise.all(['Анна', 'Борис'].map((name) => register(service.origin, name)));
  const partner = people[1]!.id;
  const { body } = await people[0]!.request('POST', '/chats/direct/enroll', { participantUserId: partner });
  const [anna, boris] = (await Promise.all(
    people.map(async ({ accessToken }) => new Side(await Line.to(service.origin), accessToken)),
  )) as [Side, Side];
  // Both are connected before the scenario starts, so it cuts a working connection.
  await vi.waitFor(() => expect(anna.realtime.connected && boris.realtime.connected).toBe(true), 30_000);
  const ring = async () => {
    // Not awaited: the proof that it worked is Boris's incoming call, which doesn't depend on what
    // Anna gets back.
    anna.calls.startCall({ chatId: body.chatId, userId: partner, displayName: 'Борис' });
    await boris.reaches('incoming');
  };
  const talk = async () => {
    await ring();
    await boris.calls.accept();
    await Promise.all([anna.reaches('connected'), boris.reaches('connected')]);
  };
  await play({ anna, boris, ring, talk });
  // Both sides must arrive at the status, not only the one whose line died.
  await Promise.all([anna.reaches(status), boris.reaches(status)]);
  for (const side of [anna, boris]) side.close();
});

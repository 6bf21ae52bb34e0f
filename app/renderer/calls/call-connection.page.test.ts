/*
 * Checks that a microphone switch survives a rebuild of the connection. The fake
 * `RTCPeerConnection` holds back the switch on the first sender until the test lets it go, and in
 * between `reset` builds a second connection with the old track. The switch must then be repeated
 * on the new sender.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { CallConnection } from './call-connection';

afterEach(() => vi.unstubAllGlobals());

it('sends the new microphone although the connection is rebuilt while it is switched', async () => {
  const senders: { track: unknown; replaceTrack(track: unknown): Promise<void> }[] = [];
  let finishSwitch = () => {};
  const isSwitched = new Promise<void>((resolve) => {
    finishSwitch = resolve;
  });
  vi.stubGlobal(
    'RTCPeerConnection',
    class {
      private readonly own: typeof senders = [];
      addTrack(track: unknown) {
        const sender = {
          track,
          async replaceTrack(next: unknown) {
            // Only the first sender waits, which keeps its switch pending while `reset` runs.
            if (senders[0] === sender) await isSwitched;
            sender.track = next;
          },
        };
        this.own.push(sender);
        senders.push(sender);
      }
      getSenders = () => this.own;
      close() {}
    },
  );
  const [old, next] = [{ kind: 'audio' }, { kind: 'audio' }] as MediaStreamTrack[];
  const connection = new CallConnection({
    iceServers: [],
    // Still gives the old track after the switch has begun, so that the rebuilt connection starts
    // with the wrong one.
    localTrack: () => ({ track: old, stream: {} }),
  } as unknown as ConstructorParameters<typeof CallConnection>[0]);
  const switched = connection.replaceTrack(next as MediaStreamTrack);
  connection.reset();
  finishSwitch();
  await switched;
  // Compared by identity, as the two tracks have the same content.
  expect(senders.at(-1)?.track).toBe(next);
});

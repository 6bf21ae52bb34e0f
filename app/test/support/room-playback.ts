/*
 * Runs the application's playback of a remote voice inside a page, fed by a WebRTC call that the
 * page makes to itself. The scene is source text: esbuild joins it with the modules it imports,
 * one evaluation of the bundle puts `playRoom` on the page's global object, and a second one runs
 * it. The returned list mixes the reported codes with the scene's own marks, so their order tells
 * before or after which step a code came.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';

/** Plays a participant at 200 %, who begins to speak late, and returns what was reported meanwhile. */
const SCENE = `
import { RemoteAudioPlayback } from './remote-audio-playback';

globalThis.playRoom = async () => {
  const context = new AudioContext();
  const voice = new GainNode(context, { gain: 0 });
  const microphone = context.createMediaStreamDestination();
  const tone = new OscillatorNode(context);
  tone.connect(voice).connect(microphone);
  tone.start();

  const near = new RTCPeerConnection();
  const far = new RTCPeerConnection();
  near.onicecandidate = ({ candidate }) => far.addIceCandidate(candidate);
  far.onicecandidate = ({ candidate }) => near.addIceCandidate(candidate);
  near.addTrack(microphone.stream.getAudioTracks()[0], microphone.stream);
  const arrival = new Promise((resolve) => {
    far.ontrack = ({ track }) => resolve(track);
  });
  await near.setLocalDescription();
  await far.setRemoteDescription(near.localDescription);
  await far.setLocalDescription();
  await near.setRemoteDescription(far.localDescription);
  const track = await arrival;
  // How long it takes to connect must not count as silence.
  while (far.connectionState !== 'connected') await new Promise((resolve) => setTimeout(resolve, 20));

  const reports = [];
  const playback = new RemoteAudioPlayback((code) => reports.push(code));
  await playback.connect('boris', track, {
    volume: 200,
    muted: false,
    deafened: false,
    outputVolume: 1,
    sinkId: 'default',
    attachNative: () => Object.assign(new Audio(), { srcObject: new MediaStream([track]) }),
    detachNative: (element) => Object.assign(element, { srcObject: null }),
  });
  reports.push('speaks');
  voice.gain.value = 0.1;
  // The slider is dragged meanwhile.
  const changes = [{}, { volume: 250 }, { volume: 300 }];
  await Promise.all(changes.map((change) => playback.applyParticipantSettings('boris', change)));
  await playback.applyParticipantSettings('boris', { volume: 80 });
  reports.push('back to 80 %');
  await playback.clear(true);
  near.close();
  far.close();
  await context.close();
  return reports;
};
`;

export async function playRoom(page: Page): Promise<string[]> {
  // Source given as text has no folder of its own. The scene's `./remote-audio-playback` is looked
  // up from here, so this path must follow that module if it moves.
  const resolveDir = join(import.meta.dirname, '../../renderer/audio/live');
  // Nothing is written to disk: the one bundle comes back in `outputFiles`. As an `iife` it is a
  // plain script, which `evaluate` can run without a module loader.
  const { outputFiles } = await build({
    stdin: { contents: SCENE, resolveDir, loader: 'js' },
    bundle: true,
    write: false,
    format: 'iife',
  });
  // This only defines the function; the scene starts with the next call, which waits for its
  // promise.
  await page.evaluate(outputFiles[0]!.text);
  return page.evaluate('playRoom()');
}

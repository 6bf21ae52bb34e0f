/*
 * Sends a microphone stream through an audio worklet and hands out the resulting stream. Source,
 * worklet node and destination form one chain in an audio context that belongs to this gate alone.
 * The threshold travels to the worklet as a message, so it can change while audio is flowing.
 */
import { stopTracks } from '../../core/stop-tracks';
import { clampSensitivityDbfs } from '../audio-settings';
import { loadWorklet } from './load-worklet';
import { microphoneSensitivityWorkletSource } from './sensitivity-worklet';

/** The microphone, silent while its level is below the threshold. */
export interface MicrophoneSensitivityGate {
  readonly stream: MediaStream;
  setThreshold(thresholdDbfs: number): void;
  /** Doesn't stop the incoming stream. */
  close(): Promise<void>;
}

export async function createMicrophoneSensitivityGate(
  input: MediaStream,
  thresholdDbfs: number,
): Promise<MicrophoneSensitivityGate> {
  const context = new AudioContext({ latencyHint: 'interactive', sampleRate: 48_000 });
  const source = context.createMediaStreamSource(input);
  const destination = context.createMediaStreamDestination();
  // Ends the outgoing tracks and the context. A failure to close the context is swallowed, so that
  // it can't replace the error rethrown below.
  const close = async () => {
    source.disconnect();
    stopTracks(destination.stream);
    if (context.state !== 'closed') await context.close().catch(() => {});
  };
  try {
    await loadWorklet(context, microphoneSensitivityWorkletSource);
    const gate = new AudioWorkletNode(context, 'nadri-microphone-sensitivity', {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      channelCount: 1,
      channelCountMode: 'explicit',
    });
    source.connect(gate).connect(destination);
    if (destination.stream.getAudioTracks().length === 0) {
      throw new Error('Processed microphone audio track is missing');
    }
    const setThreshold = (value: number) =>
      gate.port.postMessage({ type: 'threshold', thresholdDbfs: clampSensitivityDbfs(value) });
    // The worklet starts with a threshold of its own, so the requested one is sent before the
    // context resumes.
    setThreshold(thresholdDbfs);
    await context.resume();
    return { stream: destination.stream, setThreshold, close };
  } catch (error) {
    // An audio context holds on to system resources, so it is released also when the setup fails
    // halfway.
    await close();
    throw error;
  }
}

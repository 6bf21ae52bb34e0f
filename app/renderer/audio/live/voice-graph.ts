/*
 * Builds a fixed chain of audio nodes for one voice: three filters, a gain, a limiter and a
 * destination whose stream can be played. The constructor connects everything after the input, and
 * the setters then change only parameters. The audio context comes from outside and stays open
 * after close.
 */
import { stopTracks } from '../../core/stop-tracks';
import {
  configureLimiter,
  configureVoiceFilters,
  rampGameModeFilters,
  type VoiceFilters,
} from './voice-filters';

/** Another person's voice on its way to an element: louder than the element alone could be, and clearer in a game. */
export class VoiceGraph {
  readonly input: AudioNode;
  readonly output: AudioNode;
  private readonly filters: VoiceFilters;
  private readonly gain: GainNode;
  private readonly destination: MediaStreamAudioDestinationNode;

  constructor(
    private readonly context: AudioContext,
    gameMode: boolean,
  ) {
    const highpass = context.createBiquadFilter();
    const lowShelf = context.createBiquadFilter();
    const presence = context.createBiquadFilter();
    const limiter = context.createDynamicsCompressor();
    this.filters = { highpass, lowShelf, presence };
    // Silent until setGain is called.
    this.gain = new GainNode(context, { gain: 0 });
    this.destination = context.createMediaStreamDestination();
    this.input = highpass;
    this.output = limiter;
    configureVoiceFilters(this.filters, gameMode);
    configureLimiter(limiter);
    // The limiter follows the gain, so that it also catches peaks that a gain above 1 creates.
    highpass
      .connect(lowShelf)
      .connect(presence)
      .connect(this.gain)
      .connect(limiter)
      .connect(this.destination);
  }

  get stream(): MediaStream {
    return this.destination.stream;
  }

  setGain(gain: number): void {
    this.gain.gain.setValueAtTime(gain, this.context.currentTime);
  }

  setGameMode(gameMode: boolean): void {
    rampGameModeFilters(this.filters, gameMode, this.context);
  }

  close(): void {
    stopTracks(this.stream);
    const { highpass, lowShelf, presence } = this.filters;
    // Cuts outgoing connections only: whatever feeds the input stays connected to it.
    for (const node of [highpass, lowShelf, presence, this.gain, this.output]) node.disconnect();
  }
}

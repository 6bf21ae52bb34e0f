import type { MicrophoneActivationMode } from '@nadri/shared/input/keybindings';
import { createStore } from 'zustand/vanilla';

export interface TalkState {
  readonly muted: boolean;
  readonly microphoneActivationMode: MicrophoneActivationMode;
  readonly pttPressed: boolean;
  /** Whether others may hear the microphone. */
  readonly isOpen: boolean;
}

/** Decides when the microphone of a call or voice channel is open. */
export class TalkSwitch {
  readonly state = createStore<TalkState>(() => ({
    muted: false,
    microphoneActivationMode: 'automatic',
    pttPressed: false,
    isOpen: true,
  }));

  setMuted(muted: boolean): void {
    this.change({ muted });
  }

  setMode(microphoneActivationMode: MicrophoneActivationMode): void {
    if (this.state.getState().microphoneActivationMode === microphoneActivationMode) return;
    this.change({ microphoneActivationMode, pttPressed: false });
  }

  press(): void {
    if (this.state.getState().microphoneActivationMode === 'push-to-talk') this.change({ pttPressed: true });
  }

  /** Also after an outage: the key may have been released unnoticed, so it must be pressed again. */
  release(): void {
    this.change({ pttPressed: false });
  }

  private change(change: Partial<TalkState>): void {
    const { muted, microphoneActivationMode, pttPressed } = { ...this.state.getState(), ...change };
    const isOpen = !muted && (microphoneActivationMode === 'automatic' || pttPressed);
    this.state.setState({ ...change, isOpen });
  }
}

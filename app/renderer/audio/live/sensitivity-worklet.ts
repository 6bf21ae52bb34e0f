/** Runs on the audio rendering thread. */
export const microphoneSensitivityWorkletSource = `
class NadriMicrophoneSensitivityProcessor extends AudioWorkletProcessor {
  constructor() {
    super();
    this.thresholdDbfs = -30;
    this.open = true;
    this.holdSamples = 0;
    this.gain = 1;
    this.port.onmessage = ({ data }) => {
      if (data?.type !== 'threshold' || !Number.isFinite(data.thresholdDbfs)) return;
      this.thresholdDbfs = Math.min(-30, Math.max(-90, data.thresholdDbfs));
    };
  }

  process(inputs, outputs) {
    const input = inputs[0]?.[0];
    const output = outputs[0]?.[0];
    if (!output) return true;
    if (!input?.length) {
      output.fill(0);
      return true;
    }
    let energy = 0;
    for (const sample of input) energy += sample * sample;
    const rms = Math.sqrt(energy / input.length);
    const level = rms > 0 ? 20 * Math.log10(rms) : -160;
    if (level >= this.thresholdDbfs) {
      this.open = true;
      this.holdSamples = Math.round(sampleRate * 0.2);
    } else if (this.holdSamples > 0) {
      this.holdSamples = Math.max(0, this.holdSamples - input.length);
    } else {
      this.open = false;
    }
    const target = this.open ? 1 : 0;
    const coefficient = Math.exp(-1 / (sampleRate * (this.open ? 0.005 : 0.04)));
    for (let index = 0; index < input.length; index += 1) {
      this.gain = target + coefficient * (this.gain - target);
      output[index] = input[index] * this.gain;
    }
    return true;
  }
}
registerProcessor('nadri-microphone-sensitivity', NadriMicrophoneSensitivityProcessor);
`;

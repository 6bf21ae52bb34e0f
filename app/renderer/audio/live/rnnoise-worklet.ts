/** Runs on the audio rendering thread, which knows neither `performance` nor `fetch`. */
export const rnnoiseWorkletSource = `
const FRAME_SIZE = 480;
const SCALE = 32768;
const RING_SIZE = 3840;
const PRIME_SAMPLES = 960;
const REPORT_BLOCKS = 375;
const startedAt = Date.now();
const now = () => globalThis.performance?.now() ?? Date.now();

class Ring {
  constructor() {
    this.samples = new Float32Array(RING_SIZE);
    this.clear();
  }
  clear() {
    this.start = 0;
    this.size = 0;
  }
  get free() {
    return RING_SIZE - this.size;
  }
  write(source, length, factor) {
    for (let index = 0; index < length; index += 1) {
      this.samples[(this.start + this.size + index) % RING_SIZE] = source[index] * factor;
    }
    this.size += length;
  }
  read(target, length, factor) {
    for (let index = 0; index < length; index += 1) {
      target[index] = this.samples[(this.start + index) % RING_SIZE] * factor;
    }
    this.start = (this.start + length) % RING_SIZE;
    this.size -= length;
  }
}

async function load(bytes) {
  const imports = {
    __assert_fail() { throw new Error('RNNoise aborted'); },
    emscripten_resize_heap: () => 0,
    fd_write: () => 0,
  };
  const { instance } = await WebAssembly.instantiate(bytes, { env: imports, wasi_snapshot_preview1: imports });
  instance.exports.emscripten_stack_init();
  instance.exports.__wasm_call_ctors();
  return instance.exports;
}

class NadriRnnoiseProcessor extends AudioWorkletProcessor {
  constructor({ processorOptions }) {
    super();
    this.input = new Ring();
    this.output = new Ring();
    this.rnnoise = null;
    this.state = 0;
    this.primed = false;
    this.stopped = false;
    this.inputFrames = 0;
    this.outputSamples = 0;
    this.drops = 0;
    this.underruns = 0;
    this.overruns = 0;
    this.queueDepth = 0;
    this.queueDepthPeak = 0;
    this.times = new Float32Array(3600);
    this.timeSum = 0;
    this.timeMax = 0;
    this.blocks = 0;
    this.port.onmessage = ({ data }) => data?.type === 'stop' && this.dispose();
    this.begin(processorOptions.wasmBinary);
  }

  async begin(bytes) {
    try {
      const rnnoise = await load(bytes);
      if (this.stopped) return;
      this.source = rnnoise.malloc(FRAME_SIZE * 4);
      this.target = rnnoise.malloc(FRAME_SIZE * 4);
      this.rnnoise = rnnoise;
      const state = rnnoise.rnnoise_create(0);
      if (!state || !this.source || !this.target) throw new Error('RNNoise allocation failed');
      // Earlier samples would stay in the ring as a delay.
      this.input.clear();
      this.state = state;
      this.send('ready', { initMs: Date.now() - startedAt, memoryBytes: rnnoise.memory.buffer.byteLength });
    } catch (error) {
      this.fail(error);
    }
  }

  send(type, fields) {
    this.port.postMessage({ type, ...fields });
  }

  fail(error) {
    this.send('fatal', { reason: error instanceof Error ? error.message : String(error) });
  }

  dispose() {
    if (this.stopped) return;
    this.stopped = true;
    if (!this.rnnoise) return;
    if (this.state) this.rnnoise.rnnoise_destroy(this.state);
    this.rnnoise.free(this.source);
    this.rnnoise.free(this.target);
    this.state = 0;
  }

  process(inputs, outputs) {
    if (this.stopped) return false;
    const input = inputs[0]?.[0];
    const output = outputs[0]?.[0];
    if (!input || !output) return true;
    try {
      this.take(input);
      this.suppress();
      this.give(output);
      this.report();
    } catch (error) {
      output.set(input);
      this.fail(error);
    }
    return true;
  }

  take(input) {
    if (this.input.free < input.length) {
      this.overruns += 1;
      this.drops += input.length;
    } else {
      this.input.write(input, input.length, 1);
    }
  }

  suppress() {
    while (this.state && this.input.size >= FRAME_SIZE && this.output.free >= FRAME_SIZE) {
      // Growing replaces the memory's buffer.
      const { buffer } = this.rnnoise.memory;
      if (this.memory?.buffer !== buffer) this.memory = new Float32Array(buffer);
      this.input.read(this.memory.subarray(this.source / 4), FRAME_SIZE, SCALE);
      const before = now();
      this.rnnoise.rnnoise_process_frame(this.state, this.target, this.source);
      const time = now() - before;
      this.output.write(this.memory.subarray(this.target / 4), FRAME_SIZE, 1 / SCALE);
      this.times[this.inputFrames % this.times.length] = time;
      this.inputFrames += 1;
      this.timeSum += time;
      this.timeMax = Math.max(this.timeMax, time);
    }
    this.queueDepth = this.input.size;
    this.queueDepthPeak = Math.max(this.queueDepthPeak, this.queueDepth);
    if (!this.primed && this.output.size >= PRIME_SAMPLES) {
      this.primed = true;
      this.send('primed');
    }
  }

  give(output) {
    if (!this.primed) {
      output.fill(0);
    } else if (this.output.size < output.length) {
      output.fill(0);
      this.underruns += 1;
      this.drops += output.length;
      this.fail('RNNoise output underrun');
    } else {
      this.output.read(output, output.length, 1);
      this.outputSamples += output.length;
    }
  }

  report() {
    this.blocks += 1;
    if (this.blocks < REPORT_BLOCKS) return;
    this.blocks = 0;
    const count = Math.min(this.inputFrames, this.times.length);
    const times = this.times.slice(0, count).sort();
    this.send('metrics', {
      inputFrames: this.inputFrames,
      outputFrames: Math.floor(this.outputSamples / FRAME_SIZE),
      drops: this.drops,
      underruns: this.underruns,
      overruns: this.overruns,
      queueDepth: this.queueDepth,
      queueDepthPeak: this.queueDepthPeak,
      processingAvgMs: this.inputFrames ? this.timeSum / this.inputFrames : 0,
      processingP95Ms: count ? times[Math.floor((count - 1) * 0.95)] : 0,
      processingMaxMs: this.timeMax,
      memoryBytes: this.rnnoise?.memory.buffer.byteLength ?? 0,
    });
  }
}
registerProcessor('nadri-rnnoise', NadriRnnoiseProcessor);
`;

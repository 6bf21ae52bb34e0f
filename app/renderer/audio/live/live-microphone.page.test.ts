/*
 * Tests how a LiveMicrophone replaces, silences and reports on its chains, without real audio.
 * MicrophoneChain.open is mocked to hand out fake chains, and replaceTrack shows which track is
 * being sent and when. The navigator is stubbed with a bare event target, because the constructor
 * and close() only add and remove a 'devicechange' listener there.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { LiveMicrophone } from './live-microphone';
import { MicrophoneChain } from './microphone-chain';
import type { RnnoiseMetrics } from './rnnoise-enhancer';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * The track repeats the initial isLive, so that a test can tell from the sent tracks which chain
 * they came from.
 */
const chain = (isLive: boolean) => ({
  isLive,
  isSuppressing: false,
  fallbackReason: null,
  track: { isLive },
  isEnabled: false,
  setEnabled(isEnabled: boolean) {
    this.isEnabled = isEnabled;
  },
  setThreshold() {},
  close: vi.fn(async () => {}),
});

const started = (replaceTrack: (track: unknown) => Promise<void>) =>
  new LiveMicrophone({ replaceTrack, onSuppression() {}, onMessage() {}, onFailure() {} });

it('opens another microphone when the first one was unplugged before it was ready', async () => {
  vi.stubGlobal('navigator', { mediaDevices: new EventTarget() });
  const chains = [chain(false), chain(true)];
  const open = vi.spyOn(MicrophoneChain, 'open');
  for (const one of chains) open.mockResolvedValueOnce(one as unknown as MicrophoneChain);
  const sent: unknown[] = [];
  const microphone = started(async (track) => void sent.push(track));
  await microphone.open();
  // open() resolves once the first chain is installed. That chain is no longer live, so a restart
  // is queued behind it, and its result has to be waited for.
  await vi.waitFor(() => expect(sent).toEqual([{ isLive: false }, { isLive: true }]));
  // The former chain is closed only after the new track has been sent.
  expect(chains[0]?.close).toHaveBeenCalled();
  microphone.close();
  expect(chains[1]?.close).toHaveBeenCalled();
});

it('silences a microphone that is just being sent', async () => {
  vi.stubGlobal('navigator', { mediaDevices: new EventTarget() });
  const next = chain(true);
  vi.spyOn(MicrophoneChain, 'open').mockResolvedValueOnce(next as unknown as MicrophoneChain);
  // While replaceTrack runs, the new chain isn't the current one yet. Muting must reach it all the
  // same, or the user would be heard after switching off. A failed expectation in here makes
  // open() reject.
  const microphone = started(async () => {
    expect(next.isEnabled).toBe(true);
    microphone.setEnabled(false);
    expect(next.isEnabled).toBe(false);
  });
  microphone.setEnabled(true);
  await microphone.open();
  microphone.close();
});

it('reports nothing of the suppression of a lost microphone', async () => {
  vi.stubGlobal('navigator', { mediaDevices: new EventTarget() });
  const only = chain(true);
  const open = vi.spyOn(MicrophoneChain, 'open').mockResolvedValueOnce(only as unknown as MicrophoneChain);
  const onSuppression = vi.fn();
  const options = { replaceTrack: async () => {}, onMessage() {}, onFailure() {} };
  const microphone = new LiveMicrophone({ ...options, onSuppression });
  await microphone.open();
  // Calls the metrics listener that was given to the chain when it was opened, as the suppression
  // would.
  const measure = () => open.mock.calls[0]?.[0].onMetrics({} as RnnoiseMetrics);
  // Installing the chain has already reported a state once, which must not be counted.
  onSuppression.mockClear();
  measure();
  expect(onSuppression).toHaveBeenCalledOnce();
  // From now on the chain counts as lost although it is still the current one, so its metrics are
  // dropped.
  only.isLive = false;
  measure();
  expect(onSuppression).toHaveBeenCalledOnce();
  microphone.close();
});

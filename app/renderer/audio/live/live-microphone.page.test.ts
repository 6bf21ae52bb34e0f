import { afterEach, expect, it, vi } from 'vitest';
import { LiveMicrophone } from './live-microphone';
import { MicrophoneChain } from './microphone-chain';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const chain = (isLive: boolean) => ({
  isLive,
  isSuppressing: false,
  fallbackReason: null,
  track: { isLive },
  setEnabled() {},
  setThreshold() {},
  close: vi.fn(async () => {}),
});

it('opens another microphone when the first one was unplugged before it was ready', async () => {
  vi.stubGlobal('navigator', { mediaDevices: new EventTarget() });
  const chains = [chain(false), chain(true)];
  const open = vi.spyOn(MicrophoneChain, 'open');
  for (const one of chains) open.mockResolvedValueOnce(one as unknown as MicrophoneChain);
  const sent: unknown[] = [];
  const microphone = new LiveMicrophone({
    replaceTrack: async (track) => void sent.push(track),
    onSuppression() {},
    onMessage() {},
    onFailure() {},
  });
  await microphone.open();
  await vi.waitFor(() => expect(sent).toEqual([{ isLive: false }, { isLive: true }]));
  expect(chains[0]?.close).toHaveBeenCalled();
  microphone.close();
  expect(chains[1]?.close).toHaveBeenCalled();
});

// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { ConnectionTrace } from '../core/connection-trace';
import { RealtimeClient } from '../core/realtime-client';
import { Line } from '../testing/line';
import { register, TestService } from '../testing/local-service';
import { AccountVoice } from './account-voice';

// Only the media room is replaced, since jsdom has no WebRTC. The session and the realtime client
// are the real ones, and what they do about a dead network is what the test is about.
vi.mock('./session/voice-room', () => ({
  VoiceRoom: class {
    isConnected = true;
    microphone = { setOpen() {}, open: async () => {}, stream: null };
    voices = { apply() {}, setGameMode() {} };
    async connect() {}
    close() {}
  },
}));

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('who leaves a voice channel just when the network dies is not kept there', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  // jsdom does not implement playback, and its `play` returns no promise to wait for.
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
  vi.stubGlobal(
    'AudioContext',
    class {
      close = async () => {};
    },
  );
  vi.stubGlobal('AnalyserNode', class {});
  const service = await TestService.start();
  const line = await Line.to(service.origin);
  const anna = await register(service.origin, 'Анна');
  const { community } = (await anna.request('POST', '/communities', { name: 'Мастерская' })).body;
  // Asks the service directly at its own origin, not through the line, so the answer comes even
  // while the line is dead. Anna has just created the community, so she is its first member.
  const place = async () => {
    const { members } = (await anna.request('GET', `/communities/${community.id}/members`)).body;
    return members[0].voice?.channelId;
  };
  // The socket alone goes through the line that the test breaks.
  const realtime = new RealtimeClient(`${line.origin}/ws`, { recordSignaling() {} });
  const voice = new AccountVoice({
    userId: anna.id,
    realtime,
    communitiesApi: { getVoiceAccess: async () => ({ canPublish: true }) },
    telemetry: {
      startTrace: () => new ConnectionTrace('voice_channel'),
      finishTrace() {},
      record: () => undefined,
    },
    platform: {
      getInputSettings: () => ({ microphoneActivationMode: 'automatic' }),
      onInputSettingsChanged: () => () => {},
      getSystemSoundData: async () => new Uint8Array(),
      ensureAudioOutputUnmuted: async () => ({ wasMuted: false, isMuted: false }),
    },
    isTalkingElsewhere: async () => false,
  } as unknown as ConstructorParameters<typeof AccountVoice>[0]);
  const stop = voice.start();
  realtime.connect(anna.accessToken);
  await vi.waitFor(() => expect(realtime.connected).toBe(true), 30_000);
  const channelId = community.channels[1].id;
  await voice.session.connect(channelId);
  // Without this check the last one could pass although she had never been in the channel.
  expect(await place()).toBe(channelId);

  line.die();
  // Begun on the dead line and not awaited yet, as it may need the connection to finish. The catch
  // is attached at once, so a rejection in the meantime does not count as unhandled.
  const leaving = voice.session.disconnect().catch(() => {});
  await line.change();
  // Polled because the service learns of the leaving at some later moment; a member without
  // `voice` gives undefined.
  await expect.poll(place).toBeUndefined();

  await leaving;
  stop();
  realtime.disconnect();
  line.close();
  await service.remove();
});

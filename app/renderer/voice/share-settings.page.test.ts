/*
 * Checks how stored share settings are repaired on loading, how custom values outlive a preset,
 * which combinations are refused, and what is published. The loading and saving tests use the
 * page's own localStorage, while the others call functions that depend on their arguments alone.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  loadCustomScreenShareSettings,
  loadScreenShareSettings,
  resetScreenShareSettings,
  type ScreenShareSettings,
  saveScreenShareSettings,
  screenSharePresets,
  screenSharePublishOptions,
  selectScreenShareProfile,
  validateScreenShareSettings,
} from './share-settings';

const { presentation, game } = screenSharePresets;
/**
 * Writes directly to the key of the settings in use, so a test can store values that the type
 * forbids.
 */
const store = (settings: object) =>
  localStorage.setItem('nadri.screen-share.settings.v1', JSON.stringify(settings));

beforeEach(() => localStorage.clear());

// The 499.6 row rounds to 500, and 20000 is cut to 15000. 'abc' is no number, so it takes 2500
// from the presentation fallback, not the game's own 8000.
test.each([
  { stored: { ...presentation, frameRate: 30 }, loaded: presentation },
  { stored: { ...game, frameRate: 25 }, loaded: presentation },
  { stored: { ...game, resolution: '4k' }, loaded: presentation },
  { stored: { ...game, videoBitrateKbps: 20_000 }, loaded: { ...game, videoBitrateKbps: 15_000 } },
  { stored: { ...game, videoBitrateKbps: 499.6 }, loaded: { ...game, videoBitrateKbps: 500 } },
  { stored: { ...game, videoBitrateKbps: 'abc' }, loaded: { ...game, videoBitrateKbps: 2500 } },
  { stored: [null], loaded: presentation },
])('loads $stored as valid settings', ({ stored, loaded }) => {
  store(stored);
  expect(loadScreenShareSettings()).toEqual(loaded);
});

test('keeps the custom values while a preset is used, and loses them with a reset', () => {
  const custom: ScreenShareSettings = {
    ...presentation,
    profile: 'custom',
    resolution: '720p',
    frameRate: 15,
  };
  saveScreenShareSettings(custom);
  // Saving a preset overwrites the settings in use but not the separate custom copy, which the
  // next steps read back.
  saveScreenShareSettings(selectScreenShareProfile('game', { systemAudioCapture: false }));
  expect(loadScreenShareSettings()).toEqual({ ...game, systemAudio: false });
  expect(selectScreenShareProfile('custom', { systemAudioCapture: false })).toEqual(custom);
  expect(resetScreenShareSettings()).toEqual(presentation);
  expect(loadCustomScreenShareSettings()).toEqual({ ...presentation, profile: 'custom' });
});

// The presentation preset runs at 60 frames, so 7999 fails at 1440p and passes once the rate is
// 30.
test.each([
  { change: { systemAudio: true }, problem: /только в Windows/ },
  { change: { resolution: '1440p', videoBitrateKbps: 7999 }, problem: /не ниже 8000/ },
  { change: { resolution: '1440p', videoBitrateKbps: 7999, frameRate: 30 }, problem: null },
  { change: { videoBitrateKbps: 0 }, problem: /от 500 до 15000/ },
  { change: { audioBitrateKbps: 100 }, problem: null },
] as const)('checks $change', ({ change, problem }) => {
  const found = validateScreenShareSettings({ ...presentation, ...change }, 'linux');
  if (problem) expect(found).toMatch(problem);
  else expect(found).toBeNull();
});

// A third of 8000 Kbit/s is 2,666,667 bit/s. A third of 3000 is raised to the least value, and a
// third of 15000 is cut to the greatest.
test.each([
  { videoBitrateKbps: 8000, layer: 2_666_667 },
  { videoBitrateKbps: 3000, layer: 1_500_000 },
  { videoBitrateKbps: 15_000, layer: 3_000_000 },
])('adds a smaller picture to a slower game at $videoBitrateKbps', ({ videoBitrateKbps, layer }) => {
  const slower = screenSharePublishOptions({ ...game, frameRate: 30, videoBitrateKbps });
  expect(slower).toMatchObject({
    simulcast: true,
    screenShareSimulcastLayers: [{ width: 1280, height: 720, encoding: { maxBitrate: layer } }],
  });
  // `toMatchObject` ignores additional keys, so the absence of a codec needs its own check.
  expect(slower).not.toHaveProperty('videoCodec');
});

test('publishes the game preset as one H.264 picture', () => {
  const options = screenSharePublishOptions(game);
  expect(options).toMatchObject({ simulcast: false, videoCodec: 'h264', backupCodec: false });
  expect(options).not.toHaveProperty('screenShareSimulcastLayers');
});

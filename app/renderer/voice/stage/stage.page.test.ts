/*
 * Runs a real Stage over a plain zustand store in place of the voice channel, with mocks for the
 * platform and for joining. The mocked voice calls leave that store alone, so tests move the voice
 * state by hand. Stage follows these changes synchronously through the subscription made by
 * start(), so an assertion may come right after setState. Sharing passes through consent, the
 * list, a chosen source and the start, and each test enters at the step it needs.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { DisplayMediaSource } from '../../../src/bridge/types';
import { UserError } from '../../core/user-error';
import type { VideoStream, VoiceChannel, VoiceChannelState } from '../voice-channel';
import { Stage, type StageServices } from './stage';

const ROOM = { communityId: 'club', id: 'room' };
const WINDOW: DisplayMediaSource = { id: 'w1', type: 'window', name: 'План', thumbnail: '', appIcon: null };

const screenOf = (userId: string) => ({ id: `${userId}-screen`, userId, source: 'screen' }) as VideoStream;

function openStage(voiceChanges: Partial<VoiceChannel> = {}, capabilities = {}) {
  const state = createStore(
    () =>
      ({
        status: 'idle',
        connection: null,
        videoStreams: [] as readonly VideoStream[],
        cameraEnabled: false,
        screenShareEnabled: false,
      }) as VoiceChannelState,
  );
  // Connects to 'room', the id the tests hand to the stage, without going through join.
  const enter = () =>
    state.setState({
      status: 'connected',
      connection: { channelId: 'room' } as VoiceChannelState['connection'],
    });
  const setScreenShareEnabled = vi.fn(async () => {});
  // Enters before it resolves, because the stage checks again after joining and goes no further if
  // the user is still outside.
  const join = vi.fn(async () => enter());
  const listDisplayMediaSources = vi.fn(async () => [WINDOW]);
  const stage = new Stage({
    voice: { state, setScreenShareEnabled, ...voiceChanges } as VoiceChannel,
    platform: {
      platform: 'linux',
      capabilities: { screenSharing: true, displaySourcePicker: true, ...capabilities },
      listDisplayMediaSources,
      onStreamViewerClosed: () => () => {},
    } as unknown as StageServices['platform'],
    telemetry: { updateViewerLayer() {}, observeRenderElement() {} },
    openChannel: vi.fn(),
    join,
  });
  // Without this the stage would neither follow videoStreams nor drop the share step when the
  // connection ends.
  stage.start();
  return { stage, state, enter, join, setScreenShareEnabled, listDisplayMediaSources };
}

beforeEach(() => localStorage.clear());

test('joins the channel before it asks what to share', async () => {
  const { stage, join } = openStage();
  await stage.toggleScreenShare('room');
  expect(join).toHaveBeenCalledOnce();
  expect(stage.state.getState()).toMatchObject({ shareStep: { kind: 'consent' }, isScreenBusy: false });
});

test('shares the chosen window with the stored quality', async () => {
  const { stage, enter, setScreenShareEnabled } = openStage();
  enter();
  await stage.toggleScreenShare('room');
  await stage.chooseSource();
  // No source is selected yet, so this returns before it reaches the voice channel.
  await stage.startShare();
  expect(setScreenShareEnabled).not.toHaveBeenCalled();
  stage.selectSource(WINDOW);
  await stage.startShare();
  expect(setScreenShareEnabled).toHaveBeenCalledWith(
    true,
    expect.objectContaining({ sourceId: 'w1', profile: 'presentation' }),
  );
  expect(stage.state.getState().shareStep).toBeNull();
});

test('offers the list again when the chosen window has been closed', async () => {
  // The stage looks at the name 'NotFoundError', not at the message, to tell a vanished source
  // from other failures.
  const gone = new DOMException('gone', 'NotFoundError');
  const { stage, enter, listDisplayMediaSources } = openStage({
    setScreenShareEnabled: () => Promise.reject(gone),
  });
  enter();
  await stage.chooseSource();
  stage.selectSource(WINDOW);
  // Meant for the second listing, which startShare makes after the failure. The type stays
  // 'window' because the share step still carries it; a list opened afresh would begin with
  // 'screen'.
  listDisplayMediaSources.mockResolvedValue([]);
  await stage.startShare();
  expect(stage.state.getState()).toMatchObject({
    error: 'Выбранное окно больше недоступно. Откройте его и выберите снова.',
    shareStep: { kind: 'source', source: null, sources: [], type: 'window' },
  });
});

test('offers nothing to share to somebody who has left while the list was loading', async () => {
  const { stage, state, enter, listDisplayMediaSources } = openStage();
  enter();
  // The promise below puts its resolver here as soon as it is constructed, so the test decides
  // when the list arrives.
  let list = (_: DisplayMediaSource[]) => {};
  listDisplayMediaSources.mockReturnValue(
    new Promise((resolve) => {
      list = resolve;
    }),
  );
  // Not awaited: it runs up to the pending list and has by then noted 'room' as the current
  // channel.
  const choosing = stage.chooseSource();
  // The channel id goes from 'room' to undefined, which makes the stage discard the list. The
  // share step is null before and after, so comparing that alone would not reveal the departure.
  state.setState({ status: 'idle', connection: null });
  list([WINDOW]);
  await choosing;
  expect(stage.state.getState()).toMatchObject({ shareStep: null, isScreenBusy: false });
});

test('leaves the choice to a browser that asks by itself, without the sound of the system', async () => {
  const { stage, enter, setScreenShareEnabled, listDisplayMediaSources } = openStage(
    {},
    { displaySourcePicker: false },
  );
  enter();
  await stage.chooseSource();
  expect(listDisplayMediaSources).not.toHaveBeenCalled();
  expect(setScreenShareEnabled).toHaveBeenCalledWith(
    true,
    expect.objectContaining({ sourceId: 'browser', systemAudio: false }),
  );
});

test('shows a watched screen large when it arrives, and the common view when it ends', async () => {
  let arrive = () => {};
  const arrival = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  // While this promise is pending the stage keeps waiting for the screen of 'oleg'; once it
  // settles, a late arrival would no longer be enlarged.
  const { stage, state } = openStage({ watchScreenShare: () => arrival });
  const watching = stage.watch(ROOM, 'oleg');
  await vi.waitFor(() => expect(stage.isIn('room')).toBe(true));
  state.setState({ videoStreams: [screenOf('vera')] });
  expect(stage.largeStream).toBeUndefined();
  state.setState({ videoStreams: [screenOf('vera'), screenOf('oleg')] });
  expect(stage.largeStream?.userId).toBe('oleg');
  arrive();
  await watching;
  // The screen is now both active and pinned, so its end has to clear both ids.
  stage.pin('oleg-screen');
  state.setState({ videoStreams: [screenOf('vera')] });
  expect(stage.state.getState()).toMatchObject({ activeId: null, pinnedId: null });
});

test('says beside the streams why a screen can no longer be watched', async () => {
  const { stage, state } = openStage({
    watchScreenShare: () => Promise.reject(new UserError('Трансляция уже завершена')),
  });
  await stage.watch(ROOM, 'oleg');
  expect(stage.state.getState()).toMatchObject({ error: 'Трансляция уже завершена', isScreenBusy: false });
  // Nobody waits for it any more.
  state.setState({ videoStreams: [screenOf('oleg')] });
  expect(stage.largeStream).toBeUndefined();
});

test('ends the own share at once, also while waiting for that of somebody else', async () => {
  const { stage, state, enter, setScreenShareEnabled } = openStage({
    // Never settles, so the stage stays busy with watching. Ending the own share still works
    // because toggleScreenShare handles a running share before the busy check.
    watchScreenShare: () => new Promise(() => {}),
  });
  enter();
  state.setState({ screenShareEnabled: true });
  void stage.watch(ROOM, 'oleg');
  await stage.toggleScreenShare('room');
  expect(setScreenShareEnabled).toHaveBeenCalledWith(false);
});

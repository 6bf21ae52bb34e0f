/*
 * Shows the voice stage without a call, on objects that imitate the voice channel and the
 * platform. Canvas animations serve as video tracks, two stores supply the connection and the
 * sound levels, and the page's query sets how many cameras and screens there are. All of this is
 * built once when the module loads; the component only puts it into the contexts that the stage
 * reads. The casts hide that the imitations have just the members written here, so a stage that
 * needs another one must get it here too.
 */
import type { CommunityChannel, User } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { type SignedIn, SignedInContext } from '../../../core/account-context';
import { type PageActions, PageActionsContext } from '../../../core/page-actions';
import type { VoiceParticipant } from '../../../core/realtime-events';
import type { VideoStream, VoiceChannel, VoiceChannelState, VoiceLevelsState } from '../../voice-channel';
import { Stage, type StageServices } from '../stage';
import { StageContext } from '../stage-context';
import { VoiceStage } from '../voice-stage';

const NAMES =
  'Олег Жданов, Вера Лебедева, Игорь Лебедев, Анна Орлова, Дина Громова, Тимур, Света Панова'.split(', ');
/**
 * The fourth person, so a local camera appears only with at least four cameras; the default is
 * exactly four.
 */
const ME = 'person-3';
const parameters = new URLSearchParams(location.search);
/**
 * The default applies only to an absent parameter; `cameras=0` really gives none.
 */
const cameras = Number(parameters.get('cameras') ?? 4);
const screens = Number(parameters.get('screens') ?? 1);

/**
 * The larger count is used so that each stream has its person: 8 cameras and 2 screens give eight
 * people, of whom the first two also share. Every third person is muted, and names repeat after
 * the seventh.
 */
const participants = Array.from({ length: Math.max(cameras, screens) }, (_, index) => ({
  userId: `person-${index}`,
  displayName: NAMES[index % NAMES.length],
  avatarUrl: null,
  muted: index % 3 === 2,
  reconnecting: index === 1,
})) as VoiceParticipant[];

/** A picture that moves, so that a restarted video is noticed. */
function moving(width: number, height: number, hue: number): VideoStream['track'] {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d')!;
  // The position comes from the clock, at 50 pixels a second, so a bar crosses a 640 pixel camera
  // in 12.8 seconds. The timer is not stopped and runs as long as the page does.
  setInterval(() => {
    context.fillStyle = `hsl(${hue} 35% 40%)`;
    context.fillRect(0, 0, width, height);
    context.fillStyle = `hsl(${hue} 60% 75%)`;
    context.fillRect(((Date.now() / 20) % width) - 20, height * 0.4, 40, height * 0.2);
    context.strokeRect(4, 4, width - 8, height - 8);
  }, 50);
  // Without a frame rate, the stream takes a new frame whenever the canvas has been painted.
  const stream = canvas.captureStream();
  const attach = (element: HTMLMediaElement) => Object.assign(element, { srcObject: stream });
  const mediaStreamTrack = stream.getVideoTracks()[0];
  return { mediaStreamTrack, attach, detach() {} } as unknown as VideoStream['track'];
}

/**
 * A person's camera and screen share the `userId`, so the source is part of the `id` to keep the
 * two apart.
 */
const streamOf = (source: VideoStream['source'], index: number): VideoStream => ({
  id: `${source}-${index}`,
  userId: `person-${index}`,
  source,
  local: `person-${index}` === ME,
  track: source === 'screen' ? moving(1920, 1080, 220) : moving(640, 360, index * 50),
});

const videoStreams = [
  ...Array.from({ length: cameras }, (_, index) => streamOf('camera', index)),
  ...Array.from({ length: screens }, (_, index) => streamOf('screen', index)),
];

const state = createStore(
  () =>
    ({
      status: 'connected',
      connection: { channelId: 'room' },
      canPublishCamera: true,
      canPublishScreenShare: true,
      videoStreams,
    }) as unknown as VoiceChannelState,
);
const levels = createStore<VoiceLevelsState>(() => ({ speakingUserIds: [], audioLevels: {} }));
// The turn passes to the next person every two seconds, while the level changes at each tick. The
// new `audioLevels` replaces the old one, so the previous speaker's level disappears.
setInterval(() => {
  const speaker = `person-${Math.floor(Date.now() / 2000) % participants.length}`;
  levels.setState({ speakingUserIds: [speaker], audioLevels: { [speaker]: Math.random() } });
}, 50);

const capabilities = { kind: 'electron', separateStreamViewer: true } as SignedIn['platform']['capabilities'];
/**
 * Rejects rather than throws, so callers meet it as a failed operation.
 */
const refuse = () => Promise.reject(new Error('The gallery does nothing'));
const stage = new Stage({
  voice: {
    state,
    levels,
    setCameraEnabled: refuse,
    setScreenShareEnabled: refuse,
  } as unknown as VoiceChannel,
  platform: {
    capabilities,
    platform: 'linux',
    openStreamViewer: refuse,
  } as unknown as StageServices['platform'],
  telemetry: { observeRenderElement() {}, updateViewerLayer() {} },
  openChannel() {},
  join: refuse,
});

const channel = {
  id: 'room',
  name: 'Планёрка',
  effectivePermissions: ['STREAM_VIDEO', 'SHARE_SCREEN', 'CONNECT_VOICE'],
} as unknown as CommunityChannel;
const user = { id: ME, displayName: 'Анна Орлова' } as User;

/** A stage with people who speak, for developers: `npx vite -c app/vite.config.ts`, then /voice/stage/gallery/?cameras=8&screens=2. No build contains it. */
export function Gallery() {
  // The stage is created outside the component, so rendering again keeps its state.
  return (
    <SignedInContext value={{ user, platform: { capabilities } } as unknown as SignedIn}>
      <PageActionsContext value={{ openProfile() {}, openSettings() {} } as unknown as PageActions}>
        <StageContext value={stage}>
          <div style={{ display: 'flex', height: '100%', background: 'var(--bg)' }}>
            <VoiceStage channel={channel} participants={participants} members={[]} />
          </div>
        </StageContext>
      </PageActionsContext>
    </SignedInContext>
  );
}

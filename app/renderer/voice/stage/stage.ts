import type { VideoQuality } from 'livekit-client';
import { createStore } from 'zustand/vanilla';
import type { DisplayMediaSource } from '../../../src/bridge/types';
import { cameraError } from '../../audio/media-errors';
import type { AccountPart } from '../../core/account-part';
import { userErrorMessage } from '../../core/user-error-message';
import type { PlatformAdapter } from '../../platform/platform';
import {
  loadScreenShareSettings,
  type ScreenShareSettings,
  saveScreenShareSettings,
  validateScreenShareSettings,
} from '../share-settings';
import type { StreamingTelemetry, StreamLayer } from '../streaming-telemetry';
import { isInChannel, type VideoStream, type VoiceChannel } from '../voice-channel';
import { StreamViewers } from './stream-viewers';

export interface StageChannel {
  readonly communityId: string;
  readonly id: string;
}

/** What the user is asked before their screen is shared. */
export type ShareStep =
  | { readonly kind: 'consent' }
  | {
      readonly kind: 'source';
      readonly sources: readonly DisplayMediaSource[];
      readonly source: DisplayMediaSource | null;
      /** What the list begins with: the kind that was chosen before. */
      readonly type: DisplayMediaSource['type'];
    };

export interface StageState {
  /** The channel that shows its stage in place of its messages. */
  readonly channelId: string | null;
  /** Shown larger than the others until the user chooses another one. */
  readonly activeId: string | null;
  /** Stays in front of the others whatever the user chooses. */
  readonly pinnedId: string | null;
  readonly isCameraBusy: boolean;
  readonly isScreenBusy: boolean;
  readonly error: string | null;
  /** Why the camera could not be started. */
  readonly cameraError: string | null;
  readonly shareStep: ShareStep | null;
  readonly settings: ScreenShareSettings;
  readonly isPreviewShown: boolean;
}

export interface StageServices {
  readonly voice: VoiceChannel;
  readonly platform: Pick<
    PlatformAdapter,
    | 'capabilities'
    | 'platform'
    | 'listDisplayMediaSources'
    | 'openStreamViewer'
    | 'sendStreamViewerFrame'
    | 'endStreamViewer'
    | 'onStreamViewerClosed'
  >;
  readonly telemetry: Pick<StreamingTelemetry, 'observeRenderElement' | 'updateViewerLayer'>;
  /** Opens the channel in the window. */
  openChannel(communityId: string, channelId: string): void;
  /** Resolves when the user is in the channel, or will not be; then it shows by itself why. */
  join(channelId: string): Promise<void>;
}

const HIGHEST_QUALITY = 2 as VideoQuality.HIGH;

const withoutSelection = {
  activeId: null,
  pinnedId: null,
  error: null,
  cameraError: null,
  shareStep: null,
} satisfies Partial<StageState>;

const errorName = (error: unknown): unknown => (error as { name?: unknown } | null)?.name;

/** What the user sees and does on the stage of a voice channel. */
export class Stage implements AccountPart {
  readonly state = createStore<StageState>(() => ({
    ...withoutSelection,
    channelId: null,
    isCameraBusy: false,
    isScreenBusy: false,
    settings: loadScreenShareSettings(),
    isPreviewShown: false,
  }));
  readonly voice: VoiceChannel;
  readonly platform: StageServices['platform'];
  readonly telemetry: StageServices['telemetry'];
  readonly viewers: StreamViewers;
  /** Whose screen is shown large as soon as it arrives. */
  private wantedUserId: string | null = null;

  constructor(private readonly services: StageServices) {
    this.voice = services.voice;
    this.platform = services.platform;
    this.telemetry = services.telemetry;
    this.viewers = new StreamViewers(services.platform);
  }

  start(): () => void {
    const stops = [
      this.viewers.start(),
      this.voice.state.subscribe(({ videoStreams, connection }, before) => {
        if (before.connection && !connection) this.set({ shareStep: null });
        if (videoStreams !== before.videoStreams) this.followStreams(videoStreams);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  private set(change: Partial<StageState>): void {
    this.state.setState(change);
  }

  // What is shown

  /** Null shows the messages again. */
  readonly show = (channelId: string | null): void => {
    if (channelId === this.state.getState().channelId) return;
    this.wantedUserId = null;
    this.set({ ...withoutSelection, channelId });
  };

  /** Opens the channel in the window, and its stage. */
  open({ communityId, id }: StageChannel): void {
    // First the channel: a stage closes when another channel opens.
    this.services.openChannel(communityId, id);
    this.show(id);
  }

  /** The stream that is shown large. */
  get largeStream(): VideoStream | undefined {
    const { pinnedId, activeId } = this.state.getState();
    return this.voice.state.getState().videoStreams.find(({ id }) => id === (pinnedId ?? activeId));
  }

  activate(activeId: string | null): void {
    this.set({ activeId });
    this.improveLargeStream();
  }

  pin(pinnedId: string | null): void {
    this.set({ pinnedId });
    this.improveLargeStream();
  }

  private improveLargeStream(reason: StreamLayer['reason'] = 'active_screen_view'): void {
    const stream = this.largeStream;
    if (stream?.source !== 'screen' || stream.local) return;
    stream.publication?.setVideoQuality(HIGHEST_QUALITY);
    const layer = { requestedLayer: 'HIGH', selectedLayer: 'HIGH', reason };
    this.telemetry.updateViewerLayer(stream.id, layer);
  }

  private followStreams(streams: readonly VideoStream[]): void {
    const { activeId, pinnedId } = this.state.getState();
    const existing = (wanted: string | null) => (streams.some(({ id }) => id === wanted) ? wanted : null);
    const found = streams.find(({ source, userId }) => source === 'screen' && userId === this.wantedUserId);
    if (found) {
      this.wantedUserId = null;
      this.set({ activeId: found.id, pinnedId: null });
    } else if (activeId !== existing(activeId) || pinnedId !== existing(pinnedId)) {
      this.set({ activeId: existing(activeId), pinnedId: existing(pinnedId) });
    }
    this.improveLargeStream(found && 'view_request');
    this.viewers.keep(streams);
  }

  closeError(): void {
    this.set({ error: null });
  }

  togglePreview(): void {
    this.set({ isPreviewShown: !this.state.getState().isPreviewShown });
  }

  // Joining

  /** Whether the user is in this voice channel. */
  isIn(channelId: string): boolean {
    return isInChannel(this.voice.state.getState(), channelId);
  }

  /** Resolves with whether the user is in the channel. */
  private async enter(channelId: string): Promise<boolean> {
    if (!this.isIn(channelId)) await this.services.join(channelId);
    return this.isIn(channelId);
  }

  /** Joins the channel and shows somebody's screen large. */
  async watch(channel: StageChannel, userId: string): Promise<void> {
    this.open(channel);
    if (this.state.getState().isScreenBusy) return;
    this.wantedUserId = userId;
    this.followStreams(this.voice.state.getState().videoStreams);
    await this.runScreenAction(async () => {
      if (await this.enter(channel.id)) await this.voice.watchScreenShare(channel.id, userId);
    });
    this.wantedUserId = null;
  }

  // The user's own camera and screen

  async toggleCamera(): Promise<void> {
    if (this.state.getState().isCameraBusy) return;
    const { cameraEnabled } = this.voice.state.getState();
    this.set({ isCameraBusy: true, error: null, cameraError: null });
    try {
      await this.voice.setCameraEnabled(!cameraEnabled);
    } catch (error) {
      this.set(
        cameraEnabled ? { error: userErrorMessage(error) } : { cameraError: cameraError(error).message },
      );
    }
    this.set({ isCameraBusy: false });
  }

  /** Ends the running share at once, or begins with the questions before a new one. */
  async toggleScreenShare(channelId: string): Promise<void> {
    if (this.isIn(channelId) && this.voice.state.getState().screenShareEnabled) {
      await this.voice.setScreenShareEnabled(false);
      return;
    }
    await this.runScreenAction(async () => {
      if (await this.enter(channelId)) this.set({ shareStep: { kind: 'consent' } });
    });
  }

  private async runScreenAction(
    action: () => Promise<void>,
    textOf: (error: unknown) => string = userErrorMessage,
  ): Promise<void> {
    if (this.state.getState().isScreenBusy) return;
    this.set({ isScreenBusy: true, error: null, cameraError: null });
    try {
      await action();
    } catch (error) {
      this.set({ error: textOf(error) });
    }
    this.set({ isScreenBusy: false });
  }

  /** Why no screen can be shared from here, whatever the user's rights: browsers of phones don't offer it. */
  get screenObstacle(): string | null {
    return this.platform.capabilities.screenSharing
      ? null
      : 'Демонстрация экрана не поддерживается этим браузером';
  }

  async chooseSource(): Promise<void> {
    const { capabilities } = this.platform;
    this.set({ shareStep: null, isPreviewShown: false });
    if (this.screenObstacle) {
      this.set({ error: this.screenObstacle });
    } else if (capabilities.displaySourcePicker) {
      await this.runScreenAction(
        () => this.showSources(),
        (error) => {
          console.error('[voice] failed to list display media sources', error);
          return 'Не удалось получить список экранов и окон';
        },
      );
    } else {
      const request = { ...this.state.getState().settings, sourceId: 'browser', systemAudio: false };
      await this.runScreenAction(() => this.voice.setScreenShareEnabled(true, request), shareErrorText);
    }
  }

  private async showSources(): Promise<void> {
    const channelId = this.voice.state.getState().connection?.channelId;
    const { shareStep } = this.state.getState();
    const sources = await this.platform.listDisplayMediaSources();
    // The user may have left the channel or closed the dialog in the meantime.
    const hasMoved = this.voice.state.getState().connection?.channelId !== channelId;
    if (hasMoved || this.state.getState().shareStep !== shareStep) return;
    const type = shareStep?.kind === 'source' ? shareStep.type : 'screen';
    this.set({ shareStep: { kind: 'source', sources, source: null, type } });
  }

  /** Null leads back to the list. */
  selectSource(source: DisplayMediaSource | null): void {
    const { shareStep } = this.state.getState();
    if (shareStep?.kind !== 'source') return;
    this.set({ shareStep: { ...shareStep, source, type: source?.type ?? shareStep.type }, error: null });
  }

  changeSettings(settings: ScreenShareSettings): void {
    saveScreenShareSettings(settings);
    this.set({ settings });
  }

  /** Why a share with the chosen settings can't begin, or null. */
  get settingsProblem(): string | null {
    return validateScreenShareSettings(this.state.getState().settings, this.platform.platform);
  }

  async startShare(): Promise<void> {
    const { shareStep, settings } = this.state.getState();
    const source = shareStep?.kind === 'source' && shareStep.source;
    if (!source || this.settingsProblem) return;
    let isSourceGone = false;
    await this.runScreenAction(
      async () => {
        await this.voice.setScreenShareEnabled(true, { ...settings, sourceId: source.id });
        this.set({ shareStep: null });
      },
      (error) => {
        console.error('[voice] failed to start screen share', error);
        isSourceGone = errorName(error) === 'NotFoundError';
        if (!isSourceGone) return shareErrorText(error);
        return source.type === 'window'
          ? 'Выбранное окно больше недоступно. Откройте его и выберите снова.'
          : 'Выбранный экран больше недоступен. Выберите другой экран.';
      },
    );
    if (!isSourceGone || !this.state.getState().shareStep) return;
    this.set({ shareStep: { ...shareStep, source: null } });
    // The former list stays when no new one can be had.
    await this.showSources().catch(() => {});
  }

  /** Ends the questions; a share that is just beginning can't be called off. */
  cancelShare(): void {
    if (!this.state.getState().isScreenBusy) this.set({ shareStep: null, error: null });
  }
}

function shareErrorText(error: unknown): string {
  return errorName(error) === 'NotAllowedError' ? 'Демонстрация отменена' : userErrorMessage(error);
}

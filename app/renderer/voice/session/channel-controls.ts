/*
 * Keeps the user's choices for talking, hearing and showing, and applies them to the room they are
 * in. `state` outlives a single channel, while `stay` is the present visit, so a choice made
 * outside a channel is just stored. Changes from the talk switch, from deafening and from the
 * service's mute meet in `applyToMicrophone`, which stores them, opens or closes the microphone
 * and, where needed, tells the service. Camera and screen are started and stopped in the room
 * itself, after the rights in `state` have been checked.
 */
import type { CommunitiesClient, VoiceAccess } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { SystemSoundName } from '../../../src/bridge/types';
import { getAudioSettings } from '../../audio/audio-settings';
import type { SystemSoundPlayer } from '../../audio/live/system-sounds';
import { TalkSwitch } from '../../audio/live/talk-switch';
import { clampVolumePercent } from '../../audio/live/voice-filters';
import type { RealtimeClient } from '../../core/realtime-client';
import { firstAnswer, within } from '../../core/time-limit';
import { UserError } from '../../core/user-error';
import type { ScreenShareRequest } from '../share-settings';
import { type ParticipantAudio, SHARE_IS_OVER, type VoiceChannelState } from '../voice-channel';
import { audioOf, loadParticipantAudio, saveParticipantAudio } from './participant-audio';
import { initialState } from './voice-state';
import type { VoiceStay } from './voice-stay';

/**
 * How long `watchScreenShare` waits for the picture once the service has answered.
 */
const STREAM_LIMIT_MS = 4_000;
const ACCESS_LIMIT_MS = 20_000;

interface ChannelControlsServices {
  readonly realtime: Pick<RealtimeClient, 'updateVoiceState'>;
  readonly communitiesApi: Pick<CommunitiesClient, 'getVoiceAccess'>;
  readonly sounds: Pick<SystemSoundPlayer, 'play'>;
}

/** How the user talks and hears, and what they show, in whichever channel they are. */
export abstract class ChannelControls {
  readonly state = createStore<VoiceChannelState>(() => ({
    ...initialState,
    participantAudio: loadParticipantAudio(),
    gameModeAllowed: getAudioSettings().allowGameMode,
  }));
  readonly talk = new TalkSwitch();
  /** Null as soon as the user leaves, or has lost the channel. */
  protected stay: VoiceStay | null = null;

  constructor(protected readonly services: ChannelControlsServices) {
    // The switch owns these three values and `state` holds a copy for display. Writing `muted`
    // into `state` alone would not close the microphone, because `mayTalk` asks the switch.
    this.talk.state.subscribe(({ muted, microphoneActivationMode, pttPressed }) =>
      this.applyToMicrophone({ muted, microphoneActivationMode, pttPressed }),
    );
  }

  setMuted(muted: boolean): void {
    this.talk.setMuted(muted);
  }

  toggleMicrophone(): void {
    this.setMuted(!this.state.getState().muted);
  }

  setDeafened(deafened: boolean): void {
    this.applyToMicrophone({ deafened });
    // Comes after the store has the new value, since `apply` is handed none.
    this.stay?.room?.voices.apply();
  }

  setGameModeAllowed(gameModeAllowed: boolean): void {
    this.state.setState({ gameModeAllowed });
    // Forbidding the mode also ends it; allowing it does not turn it on.
    if (!gameModeAllowed) this.setGameMode(false);
  }

  setGameMode(wanted: boolean): void {
    const gameMode = wanted && this.state.getState().gameModeAllowed;
    this.state.setState({ gameMode });
    this.stay?.room?.voices.setGameMode(gameMode);
  }

  setParticipantVolume(userId: string, volume: number): void {
    this.setParticipantAudio(userId, { volume: clampVolumePercent(volume) });
  }

  setParticipantMuted(userId: string, muted: boolean): void {
    this.setParticipantAudio(userId, { muted });
  }

  private setParticipantAudio(userId: string, change: Partial<ParticipantAudio>): void {
    // Used twice, on the stored choices and on those in memory. Only the fields in `change` are
    // replaced: muting somebody whose volume is 80 keeps the 80 for later.
    const withChange = (known: VoiceChannelState['participantAudio']) => ({
      ...known,
      [userId]: { ...audioOf(known, userId), ...change },
    });
    // Another tab may have stored other choices in the meantime.
    saveParticipantAudio(withChange(loadParticipantAudio()));
    this.state.setState(({ participantAudio }) => ({ participantAudio: withChange(participantAudio) }));
    this.stay?.room?.voices.applyTo(userId);
  }

  /** They hold until the user leaves: who was muted must not be heard in another channel, or after a lost connection. */
  protected forgetWishes(): void {
    // Goes through the switch, so with `stay` still set it can reach the microphone and the
    // service as well.
    this.talk.setMuted(false);
    this.state.setState({ deafened: false, gameMode: false });
  }

  // Camera and screen

  async setCameraEnabled(enabled: boolean): Promise<void> {
    const camera = this.stay?.room?.camera;
    // Switching off without a room is no error, as there is nothing to stop; switching on without
    // one is reported to the user.
    if (!enabled) {
      camera?.stop();
      return;
    }
    if (!camera) throw new UserError('Сначала подключитесь к голосовому каналу');
    if (!this.state.getState().canPublishCamera) throw new UserError('Нет разрешения STREAM_VIDEO');
    await camera.start();
  }

  async setScreenShareEnabled(enabled: boolean, request?: ScreenShareRequest): Promise<void> {
    const share = this.stay?.room?.screenShare;
    if (!enabled) {
      share?.stop();
      return;
    }
    if (!share) throw new UserError('Сначала подключитесь к голосовому каналу');
    if (!this.state.getState().canPublishScreenShare) throw new UserError('Нет разрешения SHARE_SCREEN');
    if (!request?.sourceId) throw new UserError('Выберите экран или окно');
    await share.start(request);
  }

  async watchScreenShare(channelId: string, userId: string): Promise<void> {
    const { stay } = this;
    // Also holds without any stay, because undefined is no channel id.
    if (stay?.channelId !== channelId) throw new UserError('Сначала подключитесь к голосовому каналу');
    // Reads the store at each call, which the waiting loop below depends on.
    const isShown = () => {
      const { videoStreams } = this.state.getState();
      return videoStreams.some((stream) => stream.source === 'screen' && stream.userId === userId);
    };
    // Whoever sees it already doesn't have to wait for the service.
    if (isShown()) return;
    const { activeScreenShareUserIds } = await this.access(stay);
    // Only a list that lacks the user ends it here. Without a list the comparison gets undefined,
    // and the wait below decides.
    if (activeScreenShareUserIds?.includes(userId) === false) throw new UserError(SHARE_IS_OVER);
    // Looks every 50 ms for about four seconds. The end of the stay is tested before the time, so
    // whoever leaves meanwhile is not told that the share is over.
    for (const end = Date.now() + STREAM_LIMIT_MS; !isShown(); ) {
      if (stay.isOver) throw new UserError('Не удалось открыть трансляцию');
      if (Date.now() > end) throw new UserError(SHARE_IS_OVER);
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }

  protected access({ channelId, voiceSessionId }: VoiceStay): Promise<VoiceAccess> {
    const { communitiesApi } = this.services;
    const answer = firstAnswer(() => communitiesApi.getVoiceAccess(channelId, { voiceSessionId }));
    // One that never comes must hold up neither the way into a channel nor later changes of the rights.
    return within(ACCESS_LIMIT_MS, answer);
  }

  // The microphone

  setServerMuted(serverMuted: boolean): void {
    // Being muted by the service belongs to a channel, so without a connection it is not stored.
    if (this.state.getState().connection) this.applyToMicrophone({ serverMuted });
  }

  /**
   * Each condition can close the microphone without touching the talk switch. When deafening ends,
   * `applyToMicrophone` asks again and the microphone opens if the switch is still open.
   */
  protected get mayTalk(): boolean {
    const { deafened, serverMuted, isListener } = this.state.getState();
    return this.talk.state.getState().isOpen && !deafened && !serverMuted && !isListener;
  }

  protected applyToMicrophone(change: Partial<VoiceChannelState>): void {
    // Kept for the comparison below. Pressing the push-to-talk key changes neither `muted` nor
    // `deafened`, so it moves the microphone without a message to the service.
    const before = this.state.getState();
    this.state.setState(change);
    // `mayTalk` reads the store, so the change has to be written first.
    this.stay?.room?.microphone.setOpen(this.mayTalk);
    const { muted, deafened } = this.state.getState();
    if (muted !== before.muted || deafened !== before.deafened) this.sendVoiceState();
  }

  protected sendVoiceState(): void {
    const { muted, deafened } = this.state.getState();
    // Who is deafened counts as muted too: `muted` false and `deafened` true are sent as true and
    // true.
    if (this.stay) this.services.realtime.updateVoiceState(muted || deafened, deafened);
  }

  protected showMicrophone(): void {
    const { stay } = this;
    if (!stay?.room) return;
    const { room } = stay;
    const transmitting = room.microphone.isHeard;
    this.state.setState({ transmitting, deviceWarning: room.hasDeviceTrouble ? 'check-devices' : null });
    // The sound marks the first time in a stay that the user is heard while connected. If the
    // status is not there yet, `wasHeard` stays false and a later call tries again.
    if (!transmitting || stay.wasHeard || this.state.getState().status !== 'connected') return;
    stay.wasHeard = true;
    // The player gets a condition as well, since the user may have left or fallen silent by the
    // time the sound is ready.
    this.playSound('self-voice-connected', () => !stay.isOver && this.state.getState().transmitting);
  }

  // Sounds

  /** Not while the user wants to hear nothing, or has lost the channel. */
  playSound(name: SystemSoundName, shouldPlay = () => true): void {
    if (this.state.getState().deafened || this.stay?.isInterrupted) return;
    void this.services.sounds.play(name, { channel: 'voice-system', shouldPlay });
  }
}

/*
 * Plays short sounds on named channels, where a new sound replaces the one before it. Each call to
 * play registers an entry with its own token, then loads the data, sets the output device and
 * starts the element. Because another call may take over the channel during any of these waits,
 * play compares the entry with the registered one after them. Cleanup goes through stop, which
 * releases whatever the entry holds by then.
 */
import type { SystemSoundName } from '../../../src/bridge/types';
import { getAudioSettings, subscribeAudioSettings } from '../audio-settings';
import { applyOutputSink, attachOutputSink } from '../output-device';

export interface SystemSoundOptions {
  /** Each channel plays one sound at a time. */
  channel?: string;
  loop?: boolean;
  durationMs?: number;
  element?: HTMLAudioElement;
  /** Called right before the sound begins. */
  shouldPlay?: () => boolean;
}

/**
 * The optional fields are missing until the element is ready to play, so stop must cope with an
 * entry that has only a token.
 */
interface ActiveSound {
  token: number;
  audio?: HTMLAudioElement;
  objectUrl?: string;
  timer?: ReturnType<typeof setTimeout>;
  unsubscribe?: () => void;
}

type SoundData = (name: SystemSoundName) => Promise<Uint8Array<ArrayBuffer>>;

/** The short sounds of calls and voice channels. A sound that can't be played is skipped. */
export class SystemSoundPlayer {
  private readonly active = new Map<string, ActiveSound>();
  private readonly preloaded = new Map<SystemSoundName, Promise<Uint8Array<ArrayBuffer>>>();
  private nextToken = 1;

  constructor(private readonly getData: SoundData) {}

  /**
   * Keeps the promise rather than the data, so calls made during loading share one request.
   */
  preload(name: SystemSoundName): Promise<Uint8Array<ArrayBuffer>> {
    const known = this.preloaded.get(name);
    if (known) return known;
    const request = this.getData(name);
    this.preloaded.set(name, request);
    // A failed request is forgotten, so that the next call tries again.
    request.catch(() => this.preloaded.delete(name));
    return request;
  }

  async play(name: SystemSoundName, options: SystemSoundOptions = {}): Promise<void> {
    const { channel = 'voice-system', loop = false, durationMs, element, shouldPlay = () => true } = options;
    this.stop(channel);
    const sound: ActiveSound = { token: this.nextToken };
    this.nextToken += 1;
    // Registered before the first wait, so that a stop or a newer sound during loading is noticed.
    this.active.set(channel, sound);
    const isWanted = () => this.active.get(channel) === sound && shouldPlay();
    let objectUrl: string | undefined;
    try {
      const data = await (this.preloaded.get(name) ?? this.getData(name));
      if (!isWanted()) return this.stop(channel, sound.token);
      objectUrl = URL.createObjectURL(new Blob([data], { type: 'audio/mpeg' }));
      const audio = element ?? new Audio();
      audio.src = objectUrl;
      audio.loop = loop;
      audio.currentTime = 0;
      audio.playbackRate = name === 'voice-leave' ? 2 : 1;
      applyOutputVolume(audio);
      await applyOutputSink(audio);
      if (!isWanted()) {
        // The entry doesn't hold the URL yet, so stop couldn't revoke it.
        URL.revokeObjectURL(objectUrl);
        return this.stop(channel, sound.token);
      }
      const stops = [attachOutputSink(audio), subscribeAudioSettings(() => applyOutputVolume(audio))];
      const unsubscribe = () => {
        for (const stop of stops) stop();
      };
      // From here on stop releases the URL and the subscriptions. This must precede play(), during
      // which the sound may already be stopped.
      Object.assign(sound, { audio, objectUrl, unsubscribe });
      await audio.play();
      // Without a duration no timer is set, and a looping sound goes on until it is stopped.
      if (this.active.get(channel) !== sound || durationMs === undefined) return;
      sound.timer = setTimeout(() => this.stop(channel, sound.token), durationMs);
    } catch (error) {
      // A newer sound on the channel has stopped this one.
      if (this.active.get(channel) !== sound) return;
      // Once the entry holds the URL, the stop below revokes it instead.
      if (objectUrl && !sound.objectUrl) URL.revokeObjectURL(objectUrl);
      this.stop(channel, sound.token);
      console.warn('[audio] Не удалось воспроизвести системный звук Nadri', error);
    }
  }

  /** With a token, stops only the sound that it belongs to. */
  stop(channel: string, token?: number): void {
    const sound = this.active.get(channel);
    if (!sound || (token !== undefined && token !== sound.token)) return;
    this.active.delete(channel);
    clearTimeout(sound.timer);
    sound.unsubscribe?.();
    if (sound.audio) {
      sound.audio.pause();
      sound.audio.currentTime = 0;
    }
    if (sound.objectUrl) URL.revokeObjectURL(sound.objectUrl);
  }
}

function applyOutputVolume(audio: HTMLAudioElement): void {
  // The element throws if its volume is set outside 0 to 1.
  audio.volume = Math.min(1, Math.max(0, getAudioSettings().outputVolume));
}

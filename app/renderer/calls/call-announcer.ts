/*
 * Turns changes of the call state into sounds and desktop notifications. Each change is mapped to
 * a sound cue, which is played only if its name differs from the current one. The same change is
 * then checked for an incoming call that hasn't been announced yet. The store reports changes, not
 * its present value, so a call that is there before the start is noticed at its next change.
 */
import type { StoreApi } from 'zustand/vanilla';
import type { DesktopNotificationPayload, SystemSoundName } from '../../src/bridge/types';
import type { SystemSoundPlayer } from '../audio/live/system-sounds';
import type { DirectCallState } from './call-state';

export interface CallSoundCue {
  readonly name: SystemSoundName;
  readonly loop: boolean;
  readonly durationMs?: number;
}

export function callSoundForState({
  status,
  endReason,
  direction,
}: Pick<DirectCallState, 'status' | 'endReason' | 'direction'>): CallSoundCue | null {
  if (status === 'outgoing') return { name: 'calling', loop: true };
  if (status === 'incoming') return { name: 'incoming', loop: true };
  if (status === 'connected') return { name: 'start', loop: false };
  // Null also stops what is playing: with `connecting` the looped ringing ends.
  if (status !== 'ended') return null;
  // Only the caller hears that nobody answered; for the person called the same reason gives the
  // ordinary end sound.
  return endReason === 'no_answer' && direction === 'outgoing'
    ? { name: 'unavailable', loop: false, durationMs: 2000 }
    : { name: 'call-end', loop: false };
}

const CHANNEL = 'call-state';

/** Plays the sounds of a call, and notifies of an incoming one that the user can't see. */
export class CallAnnouncer {
  private cue: CallSoundCue | null = null;
  private announcedCallId: string | undefined;

  constructor(
    private readonly call: Pick<StoreApi<DirectCallState>, 'subscribe' | 'getState'>,
    private readonly sounds: Pick<SystemSoundPlayer, 'play' | 'stop'>,
    private readonly show: (notification: DesktopNotificationPayload) => Promise<unknown>,
  ) {}

  start(): () => void {
    const unsubscribe = this.call.subscribe((state) => {
      this.playCue(callSoundForState(state));
      this.notify(state);
    });
    return () => {
      // Unsubscribing comes first, so that no later change can start a sound again.
      unsubscribe();
      this.playCue(null);
    };
  }

  private playCue(cue: CallSoundCue | null): void {
    // The state also changes in ways that don't affect the sound; without this check a loop would
    // start over each time.
    if (cue?.name === this.cue?.name) return;
    this.cue = cue;
    this.sounds.stop(CHANNEL);
    if (cue) void this.sounds.play(cue.name, { channel: CHANNEL, ...cue });
  }

  private notify({ status, callId, chatId = '', peerDisplayName }: DirectCallState): void {
    if (status !== 'incoming' || !callId || callId === this.announcedCallId) return;
    // Remembered even if the window is in view, so that leaving it while the same call still rings
    // brings no late notification.
    this.announcedCallId = callId;
    if (document.visibilityState === 'visible' && document.hasFocus()) return;
    this.show({
      eventId: `call:${callId}:incoming`,
      chatId,
      title: peerDisplayName || 'Входящий звонок',
      body: 'Входящий аудиозвонок',
      kind: 'call',
    }).catch(() => {});
  }
}

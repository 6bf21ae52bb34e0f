import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SystemSoundName } from '../bridge/types';
import type { SoundService } from '../host-services';

const MESSAGE_SOUND = 'nadri-notification.mp3';

const SOUND_FILES: Record<SystemSoundName, string> = {
  calling: 'nadri_call_calling.mp3',
  incoming: 'nadri_call_incoming.mp3',
  unavailable: 'nadri_call_unavailable.mp3',
  start: 'nadri_call_start.mp3',
  'call-end': 'nadri_call_end.mp3',
  'voice-join': 'nadri_voice_join.mp3',
  'self-voice-connected': 'nadri_self_voice_connected.mp3',
  'self-voice-disconnected': 'nadri_self_channel_disconnected.mp3',
  'voice-leave': 'nadri_voice_leave.mp3',
  'voice-stream': 'nadri_voice_stream.mp3',
};

export class SystemSounds implements SoundService {
  constructor(
    private readonly folder: string,
    /** Where pages find the same folder. */
    private readonly address: string,
  ) {}

  messageSoundUrl(): string {
    return `${this.address}/${MESSAGE_SOUND}`;
  }

  async data(name: SystemSoundName): Promise<Uint8Array<ArrayBuffer>> {
    return new Uint8Array(await readFile(join(this.folder, SOUND_FILES[name])));
  }
}

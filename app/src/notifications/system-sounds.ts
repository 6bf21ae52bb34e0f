/*
 * Gives out the application's sounds: the message sound as an address for pages to load, the
 * system sounds as bytes read from the folder.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { MESSAGE_SOUND_FILE, SYSTEM_SOUND_FILES } from '@nadri/shared/system-sounds';
import type { SystemSoundName } from '../bridge/types';
import type { SoundService } from '../host-services';

export class SystemSounds implements SoundService {
  constructor(
    private readonly folder: string,
    /** Where pages find the same folder. */
    private readonly address: string,
  ) {}

  messageSoundUrl(): string {
    return `${this.address}/${MESSAGE_SOUND_FILE}`;
  }

  async data(name: SystemSoundName): Promise<Uint8Array<ArrayBuffer>> {
    // Each call reads the file anew and rejects when that fails; the copy has an ArrayBuffer of
    // its own.
    return new Uint8Array(await readFile(join(this.folder, SYSTEM_SOUND_FILES[name])));
  }
}

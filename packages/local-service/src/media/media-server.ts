import type { Clock } from '../core/time';
import type { MediaEvents, MediaGrant, MediaParticipant, MediaRooms } from './media-rooms';
import { MediaTokens } from './tokens';

/** Issues true tokens. Rooms don't exist yet: nobody can enter one, so all of them are empty. */
export class MediaServer implements MediaRooms {
  readonly #tokens: MediaTokens;

  constructor(secret: string, clock: Clock) {
    this.#tokens = new MediaTokens(secret, clock);
  }

  token(grant: MediaGrant): string {
    return this.#tokens.sign(grant);
  }

  participants(_room: string): MediaParticipant[] {
    return [];
  }

  mute(): void {}

  setMetadata(): void {}

  remove(): void {}

  close(): void {}

  on<Name extends keyof MediaEvents>(_name: Name, _listener: MediaEvents[Name]): () => void {
    return () => {};
  }
}

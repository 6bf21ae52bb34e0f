/*
 * Keeps media rooms in memory and reports changes to listeners. A token is simply its grant as
 * JSON, so connect can read the room and identity back from it. Participants of all rooms share
 * one list, and each change is made there before the listeners run, synchronously, so they already
 * see the new state.
 */
import type {
  MediaEvents,
  MediaGrant,
  MediaParticipant,
  MediaRooms,
  MediaSource,
  MediaTrack,
} from '../media/media-rooms';

interface Presence extends MediaParticipant {
  tracks: MediaTrack[];
}

/** Media rooms without real media: tests decide who connects and what they publish. */
export class TestMediaRooms implements MediaRooms {
  /** What each participant was last allowed to publish. */
  readonly allowed = new Map<string, readonly MediaSource[]>();
  readonly #present: Presence[] = [];
  readonly #listeners = new Map<keyof MediaEvents, Set<(participant: MediaParticipant) => void>>();

  token(grant: MediaGrant): string {
    return JSON.stringify(grant);
  }

  grantOf(token: string): MediaGrant {
    return JSON.parse(token);
  }

  connect(token: string): MediaGrant {
    const grant = this.grantOf(token);
    const { room, identity, metadata = '' } = grant;
    this.#present.push({ room, identity, metadata, tracks: [] });
    this.#emit('joined', this.#find(room, identity));
    return grant;
  }

  publish({ room, identity }: MediaGrant, source: MediaSource): void {
    const participant = this.#find(room, identity);
    // The list of allowed sources is not consulted here, so a test can publish anything. The
    // track's id follows from its source, as in "TR_screen_share".
    participant?.tracks.push({ id: `TR_${source}`, source, muted: false });
    // For somebody who is not connected the participant is undefined, and no event is sent.
    this.#emit('tracks', participant);
  }

  withdraw({ room, identity }: MediaGrant, source: MediaSource): void {
    const participant = this.#find(room, identity);
    if (participant) participant.tracks = participant.tracks.filter((track) => track.source !== source);
    this.#emit('tracks', participant);
  }

  participants(room: string): MediaParticipant[] {
    return this.#present.filter((one) => one.room === room);
  }

  mute(room: string, identity: string, source: MediaSource, muted: boolean): void {
    const participant = this.#find(room, identity);
    // Muting what is already muted, or a source that isn't published, changes nothing and sends no
    // event.
    if (!participant?.tracks.some((track) => track.source === source && track.muted !== muted)) return;
    participant.tracks = participant.tracks.map((track) =>
      track.source === source ? { ...track, muted } : track,
    );
    this.#emit('tracks', participant);
  }

  allow(_room: string, identity: string, sources: readonly MediaSource[]): void {
    // Kept by identity alone: a later call replaces the earlier list, even for another room.
    this.allowed.set(identity, sources);
  }

  remove(room: string, identity: string): void {
    const participant = this.#find(room, identity);
    if (!participant) return;
    // Taken out before "left" is sent, so a listener that asks for the participants no longer
    // finds this one.
    this.#present.splice(this.#present.indexOf(participant), 1);
    this.#emit('left', participant);
  }

  /** Tests decide who connects. */
  restrict(): () => void {
    return () => {};
  }

  close(room: string): void {
    // participants returns a filtered copy, so remove can shorten the shared list during the loop.
    for (const { identity } of this.participants(room)) this.remove(room, identity);
  }

  shareRecording(grant: Omit<MediaGrant, 'sources'>): void {
    const sources = ['screen_share'] as const;
    this.publish(this.connect(this.token({ ...grant, sources })), 'screen_share');
  }

  on<Name extends keyof MediaEvents>(name: Name, listener: MediaEvents[Name]): () => void {
    const listeners = this.#listeners.get(name) ?? new Set();
    // Set.add returns the set itself, which is stored again under its name. A function added twice
    // is called once.
    this.#listeners.set(name, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  #find(room: string, identity: string): Presence | undefined {
    return this.#present.find((one) => one.room === room && one.identity === identity);
  }

  #emit(name: keyof MediaEvents, participant: MediaParticipant | undefined): void {
    if (participant) for (const listener of this.#listeners.get(name) ?? []) listener(participant);
  }
}

/** What participants can publish. The media protocol uses the same names. */
export type MediaSource = 'microphone' | 'camera' | 'screen_share' | 'screen_share_audio';

export interface MediaGrant {
  room: string;
  /** Unique within the room: a second connection with the same identity ends the first. */
  identity: string;
  name: string;
  /** Shown to all others of the room. */
  metadata?: string;
  sources: readonly MediaSource[];
}

export interface MediaTrack {
  readonly id: string;
  readonly source: MediaSource;
  readonly muted: boolean;
}

export interface MediaParticipant {
  readonly room: string;
  readonly identity: string;
  readonly metadata: string;
  readonly tracks: readonly MediaTrack[];
}

export interface MediaEvents {
  /** The media connection is established. */
  joined: (participant: MediaParticipant) => void;
  /** Left, was removed or replaced, or didn't reconnect in time. */
  left: (participant: MediaParticipant) => void;
  /** A track was published, muted, unmuted or withdrawn. */
  tracks: (participant: MediaParticipant) => void;
}

/** The rooms in which voice channels and meetings exchange sound and pictures. */
export interface MediaRooms {
  /** Valid for as long as a session may last, so that clients can reconnect with it. */
  token(grant: MediaGrant): string;
  participants(room: string): MediaParticipant[];
  /**
   * Asks the participant's client to mute a source, and stops forwarding it. After unmuting, the source is forwarded
   * again once the client unmutes it. Lasts until the participant leaves or joins again.
   */
  mute(room: string, identity: string, source: MediaSource, muted: boolean): void;
  /** Lets a participant publish these sources too from now on, also after they have reconnected. */
  allow(room: string, identity: string, sources: readonly MediaSource[]): void;
  remove(room: string, identity: string): void;
  /** Lets only those into their rooms whom the check accepts. Returns a function that checks the present ones again. */
  restrict(mayStay: (person: Pick<MediaParticipant, 'room' | 'identity'>) => boolean): () => void;
  /** Removes everybody. */
  close(room: string): void;
  /** Adds a participant without a client who shares a screen: the VP8 video of an IVF file in a loop, until removed. */
  shareRecording(grant: Omit<MediaGrant, 'sources'>, file: Buffer): void;
  /** Returns a function that removes the listener. */
  on<Name extends keyof MediaEvents>(name: Name, listener: MediaEvents[Name]): () => void;
}

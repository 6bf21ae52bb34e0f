/** What somebody may publish; the names are those of the media protocol. */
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
  /** The media connection stands. */
  joined: (participant: MediaParticipant) => void;
  /** Left, removed, replaced, or silent for so long that nobody expects a return. */
  left: (participant: MediaParticipant) => void;
  /** A track was published, muted, unmuted or withdrawn. */
  tracks: (participant: MediaParticipant) => void;
}

/** The rooms in which voice channels and meetings exchange sound and pictures. */
export interface MediaRooms {
  /** Lets its holder in for as long as a session may last, also again after an outage. */
  token(grant: MediaGrant): string;
  participants(room: string): MediaParticipant[];
  /**
   * Asks the participant's client to mute a source, and forwards nothing of it while it is muted here. The end of it
   * opens nothing by itself: that is up to the client.
   */
  mute(room: string, identity: string, source: MediaSource, muted: boolean): void;
  setMetadata(room: string, identity: string, metadata: string): void;
  remove(room: string, identity: string): void;
  /** Removes everybody. */
  close(room: string): void;
  /** Lets somebody without a client share a screen: VP8 pictures of an IVF file, again and again until the removal. */
  shareRecording(grant: Omit<MediaGrant, 'sources'>, file: Buffer): void;
  /** Returns a function that removes the listener. */
  on<Name extends keyof MediaEvents>(name: Name, listener: MediaEvents[Name]): () => void;
}

import {
  type DisconnectReason,
  ParticipantInfo,
  ParticipantInfo_State,
  ParticipantPermission,
} from '@livekit/protocol';
import { SECOND } from '../core/time';
import type { MediaParticipant, MediaSource } from './media-rooms';
import type { DataChannelName } from './native-connection';
import { newId, type PublishedTrack, SOURCES, type TrackOwner } from './published-track';
import type { Message } from './signalling';
import type { Admission } from './tokens';

/** A member of a room. The empty methods are for members without a client. */
export class Member implements TrackOwner {
  readonly sid = newId('PA');
  readonly identity: string;
  readonly tracks = new Map<string, PublishedTrack>();
  readonly metadata: string;
  /** The sources that the service has muted. */
  readonly silenced = new Set<MediaSource>();
  /** The media connection is established. */
  isActive = false;
  readonly #joinedAt = Date.now();
  #version = 0;

  constructor(readonly admission: Admission) {
    this.identity = admission.identity;
    this.metadata = admission.metadata;
  }

  view(): MediaParticipant {
    const { identity, metadata } = this;
    const tracks = [...this.tracks.values()].map((track) => track.view());
    return { room: this.admission.room, identity, metadata, tracks };
  }

  /** Clients ignore a state that is not newer than theirs. */
  info(state = this.isActive ? ParticipantInfo_State.ACTIVE : ParticipantInfo_State.JOINED): ParticipantInfo {
    const { name, sources } = this.admission;
    return new ParticipantInfo({
      sid: this.sid,
      identity: this.identity,
      name,
      metadata: this.metadata,
      state,
      version: ++this.#version,
      joinedAt: BigInt(Math.floor(this.#joinedAt / SECOND)),
      joinedAtMs: BigInt(this.#joinedAt),
      isPublisher: this.tracks.size > 0,
      tracks: [...this.tracks.values()].map((track) => track.currentInfo()),
      permission: new ParticipantPermission({
        canSubscribe: true,
        canPublish: sources.length > 0,
        canPublishData: true,
        canPublishSources: sources.map((source) => SOURCES[source]),
      }),
    });
  }

  silence(source: MediaSource, isSilenced: boolean): void {
    if (isSilenced) this.silenced.add(source);
    else this.silenced.delete(source);
    for (const track of this.tracks.values()) if (track.source === source) track.isSilenced = isSilenced;
  }

  send(_message: Message): void {}

  sendControl(_control: Buffer): void {}

  sendData(_channel: DataChannelName, _message: Uint8Array): void {}

  /** Another member has published a track. */
  receiveTrack(_track: PublishedTrack, _publisher: Member): void {}

  withdrawTrack(_track: PublishedTrack): void {}

  /** Reports to the client how its packets arrive. */
  reportReception(): void {}

  /** The reason is left out when the client ended the connection itself. */
  end(_reason?: DisconnectReason): void {}
}

/*
 * Turns a LiveKit room into a plain list of people. A fresh person is built from each participant
 * and then exchanged for the earlier object if nothing about them has changed, so a caller that
 * passes in its previous list can detect changes by comparing references.
 */
import {
  type LocalVideoTrack,
  type Participant,
  type RemoteVideoTrack,
  type Room,
  Track,
} from 'livekit-client';
import { shallow } from 'zustand/shallow';

export type MeetingVideoTrack = LocalVideoTrack | RemoteVideoTrack;

/** A participant as the others see and hear them. */
export interface MeetingPerson {
  readonly identity: string;
  readonly name: string;
  readonly isSelf: boolean;
  readonly isMuted: boolean;
  readonly isSpeaking: boolean;
  readonly camera: MeetingVideoTrack | null;
  readonly screen: MeetingVideoTrack | null;
}

/** The user first. People who have not changed keep their object from the earlier list. */
export function peopleIn(
  { localParticipant, remoteParticipants }: Pick<Room, 'localParticipant' | 'remoteParticipants'>,
  ownName: string,
  earlier: readonly MeetingPerson[],
): readonly MeetingPerson[] {
  const people = [localParticipant, ...remoteParticipants.values()].map((participant) => {
    const person = personOf(participant, ownName);
    const known = earlier.find(({ identity }) => identity === person.identity);
    return known && shallow(known, person) ? known : person;
  });
  // The elements are compared by identity and in order. If one of three people starts speaking,
  // that one gets a new object, the other two keep theirs, and the list is new; if nothing has
  // changed, the earlier list itself is returned.
  return shallow(people, earlier) ? earlier : people;
}

function personOf(participant: Participant, ownName: string): MeetingPerson {
  const { identity, name, isLocal: isSelf, isSpeaking } = participant;
  const videoOf = (source: Track.Source) => {
    const publication = participant.getTrackPublication(source);
    // A source that is unpublished, muted or still without a track gives null.
    return publication && !publication.isMuted
      ? ((publication.videoTrack as MeetingVideoTrack | undefined) ?? null)
      : null;
  };
  return {
    identity,
    name: name || (isSelf ? ownName : 'Гость'),
    isSelf,
    isMuted: !participant.isMicrophoneEnabled,
    isSpeaking,
    camera: videoOf(Track.Source.Camera),
    screen: videoOf(Track.Source.ScreenShare),
  };
}

import type { MediaParticipant, MediaSource } from '../media/media-rooms';
import type { Service } from '../service';
import type { CommunityDirectory, LocatedChannel } from './community-directory';
import { maskOf, type PermissionMask } from './permissions';
import type { VoiceSeat } from './voice-seats';

export const JOINING = maskOf('VIEW_CHANNEL', 'CONNECT_VOICE');
const RIGHTS: Record<MediaSource, PermissionMask> = {
  microphone: maskOf('SPEAK'),
  camera: maskOf('STREAM_VIDEO'),
  screen_share: maskOf('SHARE_SCREEN'),
  // A changed client could send a voice as the sound of a screen.
  screen_share_audio: maskOf('SHARE_SCREEN', 'SPEAK'),
};
const SOURCES = Object.keys(RIGHTS) as MediaSource[];

/**
 * Sound and video of voice channels. Each channel has a media room, which only users with a seat in the channel may
 * enter.
 */
export class VoiceMedia {
  constructor(
    private readonly service: Service,
    private readonly directory: CommunityDirectory,
  ) {
    const { media, voice } = service;
    media.on('joined', (participant) => {
      if (!this.directory.locate('id', participant.room)) return;
      if (this.#seatOf(participant)) this.#follow(participant);
      else media.remove(participant.room, participant.identity);
    });
    media.on('tracks', (participant) => this.#follow(participant));
    media.on('left', (participant) => {
      if (this.#seatOf(participant)) this.#showScreenShare(participant);
    });
    voice.onLeft((seat) => this.remove(seat));
    // Others learn who is in a room as soon as their client has a socket there, long before they have joined.
    const removeUnentitled = media.restrict((person) => {
      const found = this.directory.locate('id', person.room);
      return !found || (found.rights.inPlace(userOf(person), found.channel) & JOINING) === JOINING;
    });
    directory.onChanged(() => {
      removeUnentitled();
      this.review();
    });
  }

  access({ channel, rights }: LocatedChannel, userId: string, voiceSessionId: string) {
    const { media, people } = this.service;
    const sources = allowedSources(rights.inPlace(userId, channel));
    return {
      participantToken: media.token({
        room: channel.id,
        identity: `${userId}.${voiceSessionId}`,
        // Everybody in the room gets the same name, so it is the one for strangers.
        name: people.nameFor('', people.require(userId)),
        metadata: JSON.stringify({ userId }),
        sources,
      }),
      // A moderator's mute doesn't count here, because it may end during the session.
      canPublish: sources.includes('microphone'),
      canPublishCamera: sources.includes('camera'),
      canPublishScreenShare: sources.includes('screen_share'),
      activeScreenShareUserIds: media.participants(channel.id).filter(sharesScreen).map(userOf),
    };
  }

  /** Ends the user's media session, including one that is just connecting. */
  remove({ userId, channelId, session }: VoiceSeat): void {
    const { media } = this.service;
    if (session) media.remove(channelId, `${userId}.${session.voiceSessionId}`);
    for (const participant of media.participants(channelId)) {
      if (userOf(participant) === userId) media.remove(channelId, participant.identity);
    }
  }

  /** Applies changed permissions and a moderator's mute. */
  review(): void {
    for (const channelId of new Set(this.service.voice.all().map((seat) => seat.channelId))) {
      for (const participant of this.service.media.participants(channelId)) this.#follow(participant);
    }
  }

  #follow(participant: MediaParticipant): void {
    const seat = this.#seatOf(participant);
    const found = seat && this.directory.locate('id', seat.channelId);
    if (!found) return;
    const { media } = this.service;
    const { room, identity } = participant;
    const allowed = allowedSources(found.rights.inPlace(seat.userId, found.channel));
    media.allow(room, identity, allowed);
    const isMuted: Partial<Record<MediaSource, boolean>> = {
      microphone: seat.serverMuted,
      screen_share_audio: seat.serverMuted || !sharesScreen(participant),
    };
    for (const { source } of participant.tracks) {
      media.mute(room, identity, source, isMuted[source] || !allowed.includes(source));
    }
    this.#showScreenShare(participant);
  }

  #showScreenShare(participant: MediaParticipant): void {
    const userId = userOf(participant);
    const own = this.service.media.participants(participant.room).filter((one) => userOf(one) === userId);
    const screenShareActive = own.some(sharesScreen);
    if (this.service.voice.of(userId)?.screenShareActive !== screenShareActive) {
      this.service.voice.update(userId, { screenShareActive });
    }
  }

  #seatOf(participant: MediaParticipant): VoiceSeat | undefined {
    const seat = this.service.voice.of(userOf(participant));
    return seat?.channelId === participant.room ? seat : undefined;
  }
}

function allowedSources(permissions: PermissionMask): MediaSource[] {
  return SOURCES.filter((source) => (permissions & RIGHTS[source]) === RIGHTS[source]);
}

export function userOf({ identity }: Pick<MediaParticipant, 'identity'>): string {
  return identity.split('.', 1)[0] ?? '';
}

function sharesScreen({ tracks }: MediaParticipant): boolean {
  return tracks.some(({ source }) => source === 'screen_share');
}

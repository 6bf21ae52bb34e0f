import { randomUUID } from 'node:crypto';
import type { CommunityPermission } from '@nadri/shared/communities/permissions';
import { badRequest, conflict, forbidden, notFound } from '../core/http-error';
import type { Connection } from '../core/realtime';
import type { Caller } from '../core/sessions';
import { SECOND } from '../core/time';
import type { MediaParticipant } from '../media/media-rooms';
import type { Service } from '../service';
import type { CommunityDirectory, LocatedChannel } from './community-directory';
import type { CommunityViews } from './community-views';
import { maskOf } from './permissions';
import { JOINING, userOf, VoiceMedia } from './voice-media';
import type { VoiceSeat } from './voice-seats';

/** Clients try to reconnect for 20 seconds. */
const ABSENCE_TIME = 30 * SECOND;
/** If the media connection has ended too, the user has most likely closed the application. */
const SILENT_ABSENCE_TIME = 5 * SECOND;

export interface VoiceEntry {
  channelId: string;
  voiceSessionId: string;
  /** The user's sessions on other devices that this one takes over. */
  replaced: readonly string[];
}

interface RequestedMove {
  requestId: string;
  moderatorId: string;
  channelId: string;
  voiceSessionId: string;
}

/** Coming into voice channels, leaving them, and being moderated there. */
export class VoiceChannels {
  readonly #absences = new Map<string, NodeJS.Timeout>();
  /** The last move that a moderator requested for each user, out of the voice session at that time. */
  readonly #moves = new Map<string, RequestedMove>();
  readonly #media: VoiceMedia;

  constructor(
    private readonly service: Service,
    private readonly directory: CommunityDirectory,
    private readonly views: CommunityViews,
  ) {
    service.voice.onChanged((channelId) => this.#announce(channelId));
    service.voice.onLeft(({ userId }) => this.#endAbsence(userId));
    directory.onChanged((communityId) => {
      this.#removeUnentitled();
      this.#announceAll(communityId);
    });
    this.#media = new VoiceMedia(service, directory);
    service.media.on('left', (participant) => {
      const seat = this.#seatOf(participant);
      // The connection doesn't show who has gone: another tab of the same login may hold it.
      if (seat) this.#beginAbsence(seat.userId, seat.reconnecting ? SILENT_ABSENCE_TIME : ABSENCE_TIME);
    });
    service.media.on('joined', (participant) => {
      const seat = this.#seatOf(participant);
      if (seat && !seat.reconnecting) this.#endAbsence(seat.userId);
    });
  }

  /** The seat whose sound the participant is. */
  #seatOf({ room, identity }: MediaParticipant): VoiceSeat | null {
    const seat = this.service.voice.of(userOf({ identity }));
    const isOwn = seat?.session && identity === `${seat.userId}.${seat.session.voiceSessionId}`;
    return isOwn && seat.channelId === room ? seat : null;
  }

  /** Returns the voice channel if the user may join it. */
  requireJoinable(userId: string, channelId: string): LocatedChannel {
    const found = this.directory.locate('id', channelId);
    if (!found?.rights.mayView(userId, found.channel)) throw notFound('Community channel not found');
    if (found.channel.type !== 'voice') throw badRequest('This is not a voice channel');
    found.rights.require(userId, 'CONNECT_VOICE', found.channel);
    return found;
  }

  /** What the user's client needs to connect to the channel's media room. */
  access({ userId, sessionId }: Caller, channelId: string, voiceSessionId = sessionId) {
    return this.#media.access(this.requireJoinable(userId, channelId), userId, voiceSessionId);
  }

  enter({ userId, sessionId }: Connection, { channelId, voiceSessionId, replaced }: VoiceEntry) {
    const { voice } = this.service;
    const { community, channel } = this.requireJoinable(userId, channelId);
    voice.refuseDismissed({ sessionId, voiceSessionId });
    const former = voice.of(userId);
    const { session } = former ?? {};
    if (former && session && session.sessionId !== sessionId) {
      if (!replaced.includes(session.voiceSessionId)) throw conflict('Participant is already in voice');
      voice.dismiss(userId, 'transferred');
    }
    this.#endAbsence(userId);
    const isSameRun = session?.voiceSessionId === voiceSessionId && former?.channelId === channelId;
    if (former && !isSameRun) this.#media.remove(former);
    const serverMuted = this.#isMuted(community.id, userId);
    voice.seat(userId, channelId, {
      ...(isSameRun ? former : {}),
      session: { sessionId, voiceSessionId },
      serverMuted,
      reconnecting: false,
    });
    // A command may have got lost with the connection.
    if (isSameRun) this.#sendMove(former);
    return {
      channelId,
      communityId: community.id,
      channelName: channel.name,
      communityName: community.name,
      serverMuted,
    };
  }

  /** Ignores requests from another device's session, and from an earlier session of this device. */
  leave({ userId, sessionId }: Connection, voiceSessionId: string | undefined): void {
    const session = this.service.voice.of(userId)?.session;
    if (session?.sessionId !== sessionId) return;
    if (voiceSessionId && voiceSessionId !== session.voiceSessionId) return;
    this.service.voice.leave(userId);
  }

  setState({ userId, sessionId }: Connection, state: { muted: boolean; deafened: boolean }): void {
    const { voice } = this.service;
    if (voice.of(userId)?.session?.sessionId === sessionId) voice.update(userId, state);
  }

  /** The connection is lost: the seat is kept for a while, unless the user has signed out. */
  miss({ userId, sessionId }: Connection): void {
    const { voice, realtime, sessions } = this.service;
    if (voice.of(userId)?.session?.sessionId !== sessionId || realtime.isSessionConnected(sessionId)) return;
    this.#endAbsence(userId);
    if (!sessions.isOpen(sessionId)) {
      voice.leave(userId);
      return;
    }
    voice.update(userId, { reconnecting: true });
    this.#beginAbsence(userId, ABSENCE_TIME);
  }

  mute(moderatorId: string, targetId: string, muted: boolean): void {
    const { seat, found } = this.#requireModerated(moderatorId, targetId, 'MUTE_MEMBERS');
    this.service.database.run(
      muted
        ? 'INSERT OR IGNORE INTO voiceMutes (communityId, userId) VALUES (?, ?)'
        : 'DELETE FROM voiceMutes WHERE communityId = ? AND userId = ?',
      found.community.id,
      targetId,
    );
    this.service.voice.update(targetId, { serverMuted: muted });
    this.#media.review();
    if (seat.session) {
      this.service.realtime.toSession(seat.session.sessionId, 'voice:moderation:state', {
        serverMuted: muted,
      });
    }
  }

  disconnect(moderatorId: string, targetId: string): void {
    this.#requireModerated(moderatorId, targetId, 'MOVE_MEMBERS');
    this.service.voice.dismiss(targetId, 'forced');
  }

  /** Asks the user's client to change the channel; only the client can move its media connection. */
  move(moderatorId: string, targetId: string, channelId: string): void {
    const { seat } = this.#requireModerated(moderatorId, targetId, 'MOVE_MEMBERS');
    if (!this.destinations(moderatorId, targetId).some(({ id }) => id === channelId)) {
      throw forbidden('This member can not be moved there');
    }
    // The client may still be on its way to another channel.
    if (seat.channelId === channelId && !this.#moves.has(targetId)) return;
    if (!seat.session) {
      this.service.voice.seat(targetId, channelId, seat);
      return;
    }
    const requestId = randomUUID();
    const { voiceSessionId } = seat.session;
    this.#moves.set(targetId, { requestId, moderatorId, channelId, voiceSessionId });
    this.#sendMove(seat);
  }

  #sendMove({ userId, session }: VoiceSeat): void {
    const move = this.#moves.get(userId);
    if (!move || move.voiceSessionId !== session?.voiceSessionId) return;
    const { channelId, requestId } = move;
    const command = { type: 'move', channelId, requestId };
    this.service.realtime.toSession(session.sessionId, 'voice:moderation:command', command);
  }

  /** Handles the client's report on a requested move. */
  finishMove({ userId, sessionId }: Connection, requestId: unknown, error: string | null): void {
    const move = this.#moves.get(userId);
    if (!move || move.requestId !== requestId) return;
    this.#moves.delete(userId);
    if (error === null) return;
    this.service.realtime.toUser(move.moderatorId, 'voice:moderation:error', { error });
    const { voice } = this.service;
    if (voice.of(userId)?.session?.sessionId === sessionId) voice.dismiss(userId, 'move_failed');
  }

  /** Where the moderator may send the person, the present channel included. */
  destinations(moderatorId: string, targetId: string): { id: string; name: string }[] {
    const { rights } = this.#requireModerated(moderatorId, targetId, 'MOVE_MEMBERS').found;
    return [...rights.channels.values()]
      .filter(
        (channel) =>
          channel.type === 'voice' &&
          (rights.inPlace(targetId, channel) & JOINING) === JOINING &&
          rights.inPlace(moderatorId, channel) & maskOf('MOVE_MEMBERS'),
      )
      .map(({ id, name }) => ({ id, name }));
  }

  snapshot({ userId, sessionId }: Connection) {
    const { voice } = this.service;
    const session = voice.of(userId)?.session;
    const channelIds = new Set(voice.all().map(({ channelId }) => channelId));
    return {
      channels: [...channelIds].flatMap((channelId) => {
        const found = this.directory.locate('id', channelId);
        return found?.rights.mayView(userId, found.channel) ? [this.views.voiceChannel(userId, found)] : [];
      }),
      ...(session?.sessionId === sessionId ? { current: { channelId: voice.of(userId)?.channelId } } : {}),
      otherVoiceSessionIds: session && session.sessionId !== sessionId ? [session.voiceSessionId] : [],
    };
  }

  close(): void {
    for (const timer of this.#absences.values()) clearTimeout(timer);
  }

  /** A moderator's mute lasts until a moderator ends it. */
  #isMuted(communityId: string, userId: string): boolean {
    const sql = 'SELECT 1 FROM voiceMutes WHERE communityId = ? AND userId = ?';
    return this.service.database.get(sql, communityId, userId) !== undefined;
  }

  #requireModerated(moderatorId: string, targetId: string, permission: CommunityPermission) {
    const seat = this.service.voice.of(targetId);
    const found = seat && this.directory.locate('id', seat.channelId);
    if (!seat || !found?.rights.mayView(moderatorId, found.channel)) {
      throw notFound('This member is in no voice channel');
    }
    found.rights.require(moderatorId, permission, found.channel);
    if (!found.rights.outranks(moderatorId, targetId)) throw forbidden('This member is out of your reach');
    return { seat, found };
  }

  /** Gives up the seat unless the user comes back in time. */
  #beginAbsence(userId: string, time: number): void {
    this.#endAbsence(userId);
    this.#absences.set(
      userId,
      setTimeout(() => this.service.voice.leave(userId), time),
    );
  }

  #endAbsence(userId: string): void {
    clearTimeout(this.#absences.get(userId));
    this.#absences.delete(userId);
  }

  /** Removes users who were kicked, have lost access to the channel, or whose channel was deleted. */
  #removeUnentitled(): void {
    for (const seat of this.service.voice.all()) {
      const found = this.directory.locate('id', seat.channelId);
      const permissions = found ? found.rights.inPlace(seat.userId, found.channel) : 0;
      if ((permissions & JOINING) !== JOINING) this.service.voice.dismiss(seat.userId, 'access_lost');
    }
  }

  /** Roles and names may have changed, and others may see the channels now. */
  #announceAll(communityId: string): void {
    for (const channelId of new Set(this.service.voice.all().map((seat) => seat.channelId))) {
      if (this.directory.locate('id', channelId)?.community.id === communityId) this.#announce(channelId);
    }
  }

  #announce(channelId: string): void {
    const found = this.directory.locate('id', channelId);
    if (!found) return;
    const { realtime } = this.service;
    const presentTo = this.views.voiceChannelFor(found);
    for (const userId of found.rights.readers(found.channel)) {
      if (realtime.isUserConnected(userId)) realtime.toUser(userId, 'voice:participants', presentTo(userId));
    }
  }
}

import { randomBytes, randomUUID } from 'node:crypto';
import type { FastifyRequest } from 'fastify';
import { HttpError } from '../core/http-error';
import { pathPart } from '../core/http-server';
import { hashToken } from '../core/sessions';
import { SECOND } from '../core/time';
import type { Service } from '../service';
import type { MeetingDirectory } from './meeting-directory';
import type { ParticipantRow } from './meeting-tables';

/** Clients poll every 2 seconds and try to reconnect for 20. */
const ABSENCE_TIME = 30 * SECOND;
const LEAVE_TOKEN = /^Bearer ([0-9a-f-]{36})\.([\w-]+)$/i;

/** The people in meetings. Most are guests who only have the leave token from joining. */
export class Participants {
  readonly #lastSeen = new Map<string, number>();
  readonly #startedAt: number;

  constructor(
    private readonly service: Service,
    private readonly directory: MeetingDirectory,
  ) {
    const { media, clock } = service;
    this.#startedAt = clock();
    // Revoked media tokens are forgotten at a restart.
    media.restrict(({ room, identity }) => !this.find(room, identity)?.leftAt);
    media.on('joined', ({ room, identity }) => {
      const participant = this.find(room, identity);
      // Voice channels have rooms as well.
      if (!participant) return;
      if (participant.leftAt !== null) return media.remove(room, identity);
      this.#see(identity);
      service.database.run(
        'UPDATE meetingParticipants SET connectedAt = coalesce(connectedAt, ?) WHERE id = ?',
        clock(),
        identity,
      );
    });
    media.on('left', ({ identity }) => {
      if (this.#lastSeen.has(identity)) this.#see(identity);
    });
  }

  join(link: string, name: string): { id: string; leaveToken: string } {
    const id = randomUUID();
    const secret = randomBytes(32).toString('base64url');
    this.service.database.run(
      'INSERT INTO meetingParticipants (id, link, secretHash, name) VALUES (?, ?, ?, ?)',
      id,
      link,
      hashToken(secret),
      name,
    );
    return { id, leaveToken: `${id}.${secret}` };
  }

  /** Returns the participant whose leave token the request carries. */
  require(request: FastifyRequest): ParticipantRow {
    const { link } = this.directory.requireOpen(pathPart(request, 'link'));
    const participant = this.#identify(request, link);
    if (!participant) throw new HttpError(401, 'Ваше участие во встрече закончилось.');
    this.#see(participant.id);
    return participant;
  }

  /** Succeeds for expired tokens as well, since clients may repeat the request. */
  leave(request: FastifyRequest): void {
    const participant = this.#identify(request, pathPart(request, 'link'));
    if (participant) this.dismiss(participant);
  }

  /** Ends the participation and its token. The person can join again with the link. */
  dismiss({ id, link }: ParticipantRow): void {
    const { database, media, clock } = this.service;
    database.run('UPDATE meetingParticipants SET leftAt = ? WHERE id = ? AND leftAt IS NULL', clock(), id);
    this.#lastSeen.delete(id);
    database.afterCommit(() => media.remove(link, id));
  }

  find(link: string, id: string): ParticipantRow | undefined {
    return this.service.database.get<ParticipantRow>(
      'SELECT * FROM meetingParticipants WHERE link = ? AND id = ?',
      link,
      id,
    );
  }

  /** Everyone with a valid token, including people who are still connecting or have lost their connection. */
  admitted(link: string): ParticipantRow[] {
    return this.service.database.all<ParticipantRow>(
      'SELECT * FROM meetingParticipants WHERE link = ? AND leftAt IS NULL',
      link,
    );
  }

  /** Leaves out people whose client has crashed, so that the others don't have to wait for them. */
  present(link: string): ParticipantRow[] {
    const inRoom = new Set(this.service.media.participants(link).map(({ identity }) => identity));
    const oldest = this.service.clock() - ABSENCE_TIME;
    return this.admitted(link).filter(
      ({ id, connectedAt }) =>
        connectedAt !== null && (inRoom.has(id) || (this.#lastSeen.get(id) ?? this.#startedAt) > oldest),
    );
  }

  setHand(id: string, isRaised: boolean): void {
    this.service.database.run(
      'UPDATE meetingParticipants SET handRaised = ? WHERE id = ?',
      isRaised ? 1 : 0,
      id,
    );
  }

  #identify(request: FastifyRequest, link: string): ParticipantRow | undefined {
    const [, id = '', secret = ''] = LEAVE_TOKEN.exec(request.headers.authorization ?? '') ?? [];
    return this.service.database.get<ParticipantRow>(
      'SELECT * FROM meetingParticipants WHERE id = ? AND link = ? AND secretHash = ? AND leftAt IS NULL',
      id,
      link,
      hashToken(secret),
    );
  }

  #see(id: string): void {
    this.#lastSeen.set(id, this.service.clock());
  }
}

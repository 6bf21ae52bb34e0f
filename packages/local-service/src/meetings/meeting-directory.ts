/*
 * Creates meetings, finds them by link and ends them, on request or once their time is up. Whether
 * a meeting is open depends on both endedAt and the clock, so requireOpen refuses an expired one
 * before the timer gets to it. The timer then calls end, which also deletes the chat and closes
 * the media room. close has to be called to stop the timer.
 */
import { randomBytes } from 'node:crypto';
import { HttpError, notFound } from '../core/http-error';
import { HOUR, MINUTE } from '../core/time';
import type { Service } from '../service';
import type { MeetingRow } from './meeting-tables';

const OPEN_TIME = 4 * HOUR;
/**
 * 24 bytes make 32 characters of base64url.
 */
const LINK_BYTES = 24;

/** Meetings by their links. Ending a meeting deletes its chat. */
export class MeetingDirectory {
  readonly #timer: NodeJS.Timeout;

  constructor(private readonly service: Service) {
    this.#timer = setInterval(() => this.#endExpired(), MINUTE);
    // Ends what expired while the service was down, without waiting a minute for the timer.
    this.#endExpired();
  }

  create(organizerId: string): MeetingRow {
    const now = this.service.clock();
    const link = randomBytes(LINK_BYTES).toString('base64url');
    this.service.database.run(
      'INSERT INTO meetings (link, organizerId, createdAt, expiresAt) VALUES (?, ?, ?, ?)',
      link,
      organizerId,
      now,
      now + OPEN_TIME,
    );
    return { link, organizerId, createdAt: now, expiresAt: now + OPEN_TIME, endedAt: null };
  }

  find(link: string): MeetingRow | undefined {
    return this.service.database.get<MeetingRow>('SELECT * FROM meetings WHERE link = ?', link);
  }

  isOpen({ endedAt, expiresAt }: MeetingRow): boolean {
    // At exactly expiresAt the meeting is over, which matches the <= in #endExpired.
    return endedAt === null && expiresAt > this.service.clock();
  }

  requireOpen(link: string): MeetingRow {
    const meeting = this.find(link);
    if (!meeting) throw notFound('Встреча не найдена. Проверьте ссылку.');
    if (!this.isOpen(meeting)) throw new HttpError(410, 'Встреча завершена.');
    return meeting;
  }

  requireOrganized(link: string, userId: string): MeetingRow {
    // An unknown link gives 404 and an ended meeting 410 before the organizer is compared.
    const meeting = this.requireOpen(link);
    if (meeting.organizerId !== userId) throw new HttpError(403, 'Это может только организатор встречи.');
    return meeting;
  }

  end(link: string): void {
    const { database, media, objects, clock } = this.service;
    database.write(() => {
      // The condition on endedAt keeps the first time if a meeting is ended twice.
      database.run('UPDATE meetings SET endedAt = ? WHERE link = ? AND endedAt IS NULL', clock(), link);
      database.run(
        'UPDATE meetingParticipants SET leftAt = ? WHERE link = ? AND leftAt IS NULL',
        clock(),
        link,
      );
      // The names have to be read before the rows that hold them are deleted.
      const images = database.all<{ imageName: string }>(
        'SELECT imageName FROM meetingMessages WHERE link = ? AND imageName IS NOT NULL',
        link,
      );
      database.run('DELETE FROM meetingMessages WHERE link = ?', link);
      // Rooms and objects can't be rolled back, so they are touched only once the database has
      // committed.
      database.afterCommit(() => {
        media.close(link);
        for (const { imageName } of images) void objects.remove(imageName);
      });
    });
  }

  close(): void {
    clearInterval(this.#timer);
  }

  #endExpired(): void {
    const { database, clock } = this.service;
    const expired = database.all<{ link: string }>(
      'SELECT link FROM meetings WHERE endedAt IS NULL AND expiresAt <= ?',
      clock(),
    );
    for (const { link } of expired) this.end(link);
  }
}

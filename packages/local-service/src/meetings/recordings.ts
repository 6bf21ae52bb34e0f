/*
 * Keeps a database row for each recording and moves it through its states when it is read, without
 * timers. The methods latest, ofOrganizer and #require pass rows to #settle, which takes the next
 * due change from #nextChange, stores it with #apply and repeats until nothing is due. A read can
 * therefore write, and can even end the participation of people who have not consented.
 * Participants supplies who is present, and the directory whether the meeting is still open.
 */
import { randomUUID } from 'node:crypto';
import { conflict, notFound } from '../core/http-error';
import { DAY, isoTime, MINUTE, SECOND } from '../core/time';
import type { Service } from '../service';
import type { MeetingDirectory } from './meeting-directory';
import type { Participants } from './participants';

/**
 * Counted from the request, not from the end of the recording.
 */
const KEPT_TIME = 7 * DAY;

/**
 * The usual path is consenting, starting, active, stopping, processing, ready. A recording that
 * ends before capture becomes failed, and one interrupted by a restart becomes partial. Deletion
 * or expiry leads through deleted to gone, when the row is removed.
 */
type State =
  | 'consenting'
  | 'starting'
  | 'active'
  | 'stopping'
  | 'processing'
  | 'ready'
  | 'partial'
  | 'failed'
  | 'deleting'
  | 'deleted'
  | 'gone';

/** States that end after a fixed time, to simulate a recorder. */
const PASSING_STATES = {
  starting: ['active', 2 * SECOND],
  stopping: ['processing', 2 * SECOND],
  processing: ['ready', 3 * SECOND],
  deleting: ['deleted', 2 * SECOND],
  deleted: ['gone', MINUTE],
} as const;
const BEFORE_CAPTURE: readonly State[] = ['consenting', 'starting'];
/**
 * In these states the recording depends on an open meeting with someone present, and newcomers are
 * shown the consent notice.
 */
const NEEDING_CONSENT: readonly State[] = [...BEFORE_CAPTURE, 'active'];
/**
 * A meeting whose latest recording is in one of these states can't get another one.
 */
const UNFINISHED: readonly State[] = [...NEEDING_CONSENT, 'stopping', 'processing'];
const WITH_FILE: readonly State[] = ['ready', 'partial'];
/**
 * Nothing more happens to these until they expire or the organizer deletes them.
 */
const FINISHED: readonly State[] = [...WITH_FILE, 'failed'];

export type RecordingMode = 'audio' | 'video';

interface RecordingRow {
  id: string;
  link: string;
  organizerId: string;
  mode: RecordingMode;
  state: State;
  /**
   * When the state began, which can be earlier than when it was stored, because overdue changes
   * are backdated.
   */
  stateSince: number;
  failure: string | null;
  /**
   * Set to 1 when an active recording is deleted, and back to 0 by the next change.
   */
  captureMayContinue: number;
  createdAt: number;
  expiresAt: number;
}

/**
 * Omitted fields have different defaults in #apply: stateSince becomes the current time, failure
 * keeps its old value, and captureMayContinue becomes 0.
 */
interface Change {
  state: State;
  stateSince?: number;
  failure?: string;
  captureMayContinue?: 0 | 1;
}

/**
 * Recordings of meetings, from the consent question to the deleted file. Nothing is captured: the state is brought up
 * to date whenever it is read, and the file is a sample.
 */
export class Recordings {
  constructor(
    private readonly service: Service,
    private readonly directory: MeetingDirectory,
    private readonly participants: Participants,
  ) {
    const { database, clock } = service;
    // A capture can't continue after a restart, whatever the setting. Recordings still waiting for
    // consent or starting are kept if recording is on.
    database.run(
      `UPDATE meetingRecordings SET state = 'partial', stateSince = ?, failure = ?
       WHERE state IN ('active', 'stopping', 'processing')`,
      clock(),
      'Сервис записи перезапускался. Сохранено то, что он успел записать.',
    );
    if (service.settings.recordings !== 'off') return;
    // Clients don't ask for consent while recording is off, and without it nobody could join.
    database.run(
      `UPDATE meetingRecordings SET state = 'failed', stateSince = ?, failure = ?
       WHERE state IN ('consenting', 'starting')`,
      clock(),
      'Запись встреч выключена.',
    );
  }

  request(link: string, organizerId: string, mode: RecordingMode, requestKey: string) {
    const { database, clock } = this.service;
    // The checks and the insertion share one write, so that two requests can't both find the
    // meeting free.
    return database.write(() => {
      const known = database.get<RecordingRow>(
        'SELECT * FROM meetingRecordings WHERE link = ? AND requestKey = ?',
        link,
        requestKey,
      );
      // This comes before the conflict check, because a repeated request would otherwise collide
      // with the recording it created itself.
      if (known) return presentRecording(known);
      const latest = this.latest(link);
      if (latest && UNFINISHED.includes(latest.state)) throw conflict('Запись этой встречи уже идёт.');
      if (this.participants.present(link).length === 0) {
        throw conflict('Запись можно запросить, когда во встрече есть участники.');
      }
      const now = clock();
      const id = randomUUID();
      database.run(
        `INSERT INTO meetingRecordings
           (id, link, organizerId, requestKey, mode, state, stateSince, createdAt, expiresAt)
         VALUES (?1, ?2, ?3, ?4, ?5, 'consenting', ?6, ?6, ?7)`,
        id,
        link,
        organizerId,
        requestKey,
        mode,
        now,
        now + KEPT_TIME,
      );
      return presentRecording(this.#require(id));
    });
  }

  /** The consent that new participants have to give before they join. */
  notice(link: string): { id: string; mode: RecordingMode } | null {
    const recording = this.latest(link);
    return recording && NEEDING_CONSENT.includes(recording.state)
      ? { id: recording.id, mode: recording.mode }
      : null;
  }

  latest(link: string): RecordingRow | null {
    const recording = this.service.database.get<RecordingRow>(
      'SELECT * FROM meetingRecordings WHERE link = ? ORDER BY rowid DESC LIMIT 1',
      link,
    );
    return recording ? this.#settle(recording) : null;
  }

  /** What the participants are told. The end of a recording is reported for a minute. */
  current(link: string): RecordingRow | null {
    const recording = this.latest(link);
    // Deleting and deleted recordings are not in FINISHED, so they are reported for as long as
    // those states last.
    if (!recording || !FINISHED.includes(recording.state)) return recording;
    return recording.stateSince + MINUTE > this.service.clock() ? recording : null;
  }

  /**
   * Newest first. Recordings that turn out to be gone while being brought up to date are dropped
   * from the list.
   */
  ofOrganizer(userId: string) {
    return this.service.database
      .all<RecordingRow>('SELECT * FROM meetingRecordings WHERE organizerId = ? ORDER BY rowid DESC', userId)
      .flatMap((row) => this.#settle(row) ?? [])
      .map(presentRecording);
  }

  hasConsented(recordingId: string, participantId: string): boolean {
    const row = this.service.database.get(
      'SELECT 1 FROM recordingConsents WHERE recordingId = ? AND participantId = ?',
      recordingId,
      participantId,
    );
    return row !== undefined;
  }

  consent(recordingId: string, participantId: string): void {
    this.service.database.run(
      'INSERT OR IGNORE INTO recordingConsents (recordingId, participantId) VALUES (?, ?)',
      recordingId,
      participantId,
    );
  }

  /** A participant's response to the consent question. */
  decide(link: string, recordingId: string, participantId: string, isAccepted: boolean): void {
    const recording = this.latest(link);
    if (recording?.id !== recordingId) throw notFound('Запись не найдена.');
    // Checked before the state, so that a repeated acceptance succeeds even if the recording has
    // started in the meantime.
    if (isAccepted && this.hasConsented(recordingId, participantId)) return;
    if (recording.state !== 'consenting') throw conflict('Запрос записи уже закрыт.');
    // The last acceptance doesn't start the recording itself. The next read finds that everyone
    // present has consented and moves it to starting.
    if (isAccepted) this.consent(recordingId, participantId);
    else this.#apply(recording, { state: 'failed', failure: 'Участник отказался от записи' });
  }

  stop(recordingId: string, userId: string): void {
    const recording = this.requireOwn(recordingId, userId);
    // Before capture there is nothing to keep, so stopping counts as a failure. In states after
    // active nothing happens, which makes repeated stops harmless.
    if (BEFORE_CAPTURE.includes(recording.state)) {
      this.#apply(recording, { state: 'failed', failure: 'Организатор отменил запись до её начала.' });
    } else if (recording.state === 'active') this.#apply(recording, { state: 'stopping' });
  }

  /** Deleting an already deleted recording removes it from the list. */
  delete(recordingId: string, userId: string): void {
    const recording = this.requireOwn(recordingId, userId);
    if (recording.state === 'deleted') this.#apply(recording, { state: 'gone' });
    else if (recording.state !== 'deleting') {
      const captureMayContinue = recording.state === 'active' ? 1 : 0;
      this.#apply(recording, { state: 'deleting', captureMayContinue });
    }
  }

  requireOwn(recordingId: string, userId: string): RecordingRow {
    const recording = this.#require(recordingId);
    // The same error as for an unknown id, so the answer doesn't reveal that someone else's
    // recording exists.
    if (recording.organizerId !== userId) throw notFound('Запись не найдена.');
    return recording;
  }

  requireFile(recordingId: string, userId: string): RecordingRow {
    const recording = this.requireOwn(recordingId, userId);
    if (!WITH_FILE.includes(recording.state)) throw notFound('Файл недоступен');
    return recording;
  }

  #require(id: string): RecordingRow {
    const row = this.service.database.get<RecordingRow>('SELECT * FROM meetingRecordings WHERE id = ?', id);
    const recording = row && this.#settle(row);
    if (!recording) throw notFound('Запись не найдена.');
    return recording;
  }

  /** Brings a recording to its current state. */
  #settle(recording: RecordingRow): RecordingRow | null {
    // Several changes can be due at once. If a deletion began at 0 s and the next read is at 100
    // s, the recording becomes deleted as of 2 s, then gone as of 62 s, and the result is null. A
    // read at 10 s would stop at deleted.
    const change = this.#nextChange(recording);
    if (!change) return recording.state === 'gone' ? null : recording;
    return this.#settle(this.#apply(recording, change));
  }

  #nextChange({ id, link, state, stateSince, expiresAt }: RecordingRow): Change | null {
    const now = this.service.clock();
    if (state in PASSING_STATES) {
      const [next, duration] = PASSING_STATES[state as keyof typeof PASSING_STATES];
      // Backdated to when the state should have ended, so the following duration doesn't start at
      // the time of the read. A stop at 0 s is ready as of 5 s, however late it is read.
      if (stateSince + duration <= now) return { state: next, stateSince: stateSince + duration };
    }
    if (NEEDING_CONSENT.includes(state)) {
      const meeting = this.directory.find(link);
      const present = this.participants.present(link);
      // Crashed clients stop counting as present after a while, so an abandoned meeting ends its
      // recording too. An active one is stopped normally; an earlier one has captured nothing and
      // fails.
      if (!meeting || !this.directory.isOpen(meeting) || present.length === 0) {
        return state === 'active'
          ? { state: 'stopping' }
          : { state: 'failed', failure: 'Встреча закончилась до начала записи.' };
      }
      // The list can't be empty here, since the check above has returned in that case. Otherwise
      // every() would be true for nobody and start a recording without consent. With three people
      // present and two consents, the state stays consenting.
      if (state === 'consenting' && present.every((person) => this.hasConsented(id, person.id))) {
        return { state: 'starting' };
      }
    }
    // Expired recordings pass through deleted as well, so the organizer still sees them for a
    // minute.
    return FINISHED.includes(state) && expiresAt <= now ? { state: 'deleted' } : null;
  }

  #apply(recording: RecordingRow, change: Change): RecordingRow {
    const { database, clock } = this.service;
    const { id, link } = recording;
    const { state, stateSince = clock(), failure = recording.failure, captureMayContinue = 0 } = change;
    // The new state and the dismissals belong together: a stored starting state must not leave
    // people admitted who haven't consented.
    database.write(() => {
      database.run(
        `UPDATE meetingRecordings SET state = ?, stateSince = ?, failure = ?, captureMayContinue = ?
         WHERE id = ?`,
        state,
        stateSince,
        failure,
        captureMayContinue,
        id,
      );
      if (state === 'gone') database.run('DELETE FROM meetingRecordings WHERE id = ?', id);
      if (state !== 'starting') return;
      // People who were offline during the question join again and are asked for consent then.
      for (const participant of this.participants.admitted(link)) {
        if (!this.hasConsented(id, participant.id)) this.participants.dismiss(participant);
      }
    });
    return { ...recording, state, stateSince, failure, captureMayContinue };
  }
}

/**
 * The form that clients get. The link, the organizer and stateSince are left out, and failure is
 * present only if there is one.
 */
export function presentRecording(recording: RecordingRow) {
  const { id, mode, state, failure, captureMayContinue, createdAt, expiresAt } = recording;
  return {
    id,
    mode,
    state,
    ...(failure === null ? {} : { failure }),
    captureMayContinue: captureMayContinue === 1,
    createdAt: isoTime(createdAt),
    expiresAt: isoTime(expiresAt),
  };
}

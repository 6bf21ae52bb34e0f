import type { Database } from './database';
import type { Clock } from './time';

export const answeredRequestsSchema = [
  `CREATE TABLE answeredRequests (
    scope TEXT NOT NULL, requestId TEXT NOT NULL, answer TEXT NOT NULL, answeredAt INTEGER NOT NULL,
    PRIMARY KEY (scope, requestId)
  ) WITHOUT ROWID`,
];

/**
 * A client that did not get the response repeats the request, perhaps after a restart. The work is done once; every
 * repeat gets the first response, even if the object has changed since.
 */
export class AnsweredRequests {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /** `scope` contains the operation and the caller, so that nobody can fetch another user's response. */
  once<T>(scope: string, requestId: string | undefined, work: () => T): T {
    if (!requestId) return this.database.write(work);
    return this.database.write(() => {
      const known = this.database.get<{ answer: string }>(
        'SELECT answer FROM answeredRequests WHERE scope = ? AND requestId = ?',
        scope,
        requestId,
      );
      if (known) return JSON.parse(known.answer) as T;
      const answer = work();
      this.database.run(
        'INSERT INTO answeredRequests (scope, requestId, answer, answeredAt) VALUES (?, ?, ?, ?)',
        scope,
        requestId,
        JSON.stringify(answer),
        this.clock(),
      );
      return answer;
    });
  }
}

import { searchForm } from '@nadri/shared/search-form';
import BetterSqlite from 'better-sqlite3';

/** Enough for the indexes of a million messages. */
const CACHE_KIB = 128 * 1024;

export type SqlValue = string | number | bigint | Buffer | null;

/**
 * The service's only SQLite file. Calls are synchronous, so a transaction never interleaves with another request, and
 * events are sent only after the change is stored.
 */
export class Database {
  readonly #connection: BetterSqlite.Database;
  readonly #statements = new Map<string, BetterSqlite.Statement>();
  #afterCommit: (() => void)[] = [];

  constructor(file: string) {
    this.#connection = new BetterSqlite(file);
    // Calls, presence and delivery are kept in memory, so two services must not share a folder.
    this.#connection.pragma('locking_mode = EXCLUSIVE');
    this.#connection.pragma('journal_mode = WAL');
    // A change must survive a power failure once its request has been answered.
    this.#connection.pragma('synchronous = FULL');
    this.#connection.pragma('foreign_keys = ON');
    this.#connection.pragma(`cache_size = -${CACHE_KIB}`);
    // SQLite's own lower() only handles Latin letters.
    this.#connection.function('fold', { deterministic: true }, (text) => foldCase(String(text ?? '')));
    this.#connection.exec(
      'CREATE TABLE IF NOT EXISTS schemaSteps (family TEXT PRIMARY KEY, done INTEGER NOT NULL) WITHOUT ROWID',
    );
  }

  /** Runs the steps that this file has not seen yet. Steps are only ever added at the end. */
  migrate(family: string, steps: readonly string[]): void {
    this.write(() => {
      const done =
        this.get<{ done: number }>('SELECT done FROM schemaSteps WHERE family = ?', family)?.done ?? 0;
      // An older build knows fewer steps than the file has seen.
      if (done >= steps.length) return;
      for (const step of steps.slice(done)) this.#connection.exec(step);
      this.run('INSERT OR REPLACE INTO schemaSteps (family, done) VALUES (?, ?)', family, steps.length);
    });
  }

  all<Row>(sql: string, ...values: SqlValue[]): Row[] {
    return this.#prepare(sql).all(...bound(sql, values)) as Row[];
  }

  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined {
    return this.#prepare(sql).get(...bound(sql, values)) as Row | undefined;
  }

  /** Returns the number of changed rows. */
  run(sql: string, ...values: SqlValue[]): number {
    return this.#prepare(sql).run(...bound(sql, values)).changes;
  }

  /** Changes columns of the rows that have the values of `key`. The names of columns must not come from a request. */
  update(table: string, key: Record<string, SqlValue>, changes: Record<string, SqlValue>): void {
    const pairs = (values: object) => Object.keys(values).map((column) => `${column} = ?`);
    const assignments = pairs(changes).join(', ');
    if (!assignments) return;
    const sql = `UPDATE ${table} SET ${assignments} WHERE ${pairs(key).join(' AND ')}`;
    this.run(sql, ...Object.values(changes), ...Object.values(key));
  }

  /** Runs the work in one transaction; nested calls join it. */
  write<T>(work: () => T): T {
    const waitingBefore = this.#afterCommit.length;
    let result: T;
    try {
      result = this.#connection.transaction(work).immediate();
    } catch (error) {
      this.#afterCommit.length = waitingBefore;
      throw error;
    }
    if (!this.#connection.inTransaction) {
      const actions = this.#afterCommit;
      this.#afterCommit = [];
      for (const action of actions) action();
    }
    return result;
  }

  /**
   * Runs the action after the surrounding transaction is committed, never after a failure. Without a transaction it
   * runs immediately.
   */
  afterCommit(action: () => void): void {
    if (this.#connection.inTransaction) this.#afterCommit.push(action);
    else action();
  }

  close(): void {
    this.#statements.clear();
    this.#connection.close();
  }

  #prepare(sql: string): BetterSqlite.Statement {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#connection.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }
}

/** The driver expects the values of numbered parameters (?1, ?2) by name. */
function bound(sql: string, values: SqlValue[]): unknown[] {
  return /\?\d/.test(sql) ? [Object.fromEntries(values.map((value, index) => [index + 1, value]))] : values;
}

/** The form in which texts are compared in searches; available in SQL as fold(). */
export function foldCase(text: string): string {
  return searchForm(text);
}

/** The placeholders of an IN list: "?, ?, ?". */
export function placeholders(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ');
}

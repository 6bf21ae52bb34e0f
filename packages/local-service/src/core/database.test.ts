/*
 * Reopens one database file with step lists of different lengths and checks that its table stays
 * usable.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { Database } from './database';

it('opens with a newer build after an older one has used it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'nadri-database-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const steps = ['CREATE TABLE notes (id INTEGER PRIMARY KEY)', 'ALTER TABLE notes ADD COLUMN text TEXT'];
  // The second pass knows one step while the file records 2. Lowering that record to 1 would make
  // the third pass repeat ALTER TABLE, which fails on an existing column.
  for (const known of [steps, steps.slice(0, 1), steps]) {
    const database = new Database(join(folder, 'service.sqlite'));
    database.migrate('notes', known);
    expect(database.all('SELECT text FROM notes')).toEqual([]);
    database.close();
  }
});

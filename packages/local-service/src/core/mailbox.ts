import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Clock } from './time';

/** Mails are not sent but stored as files in a folder that only its owner can read. */
export class Mailbox {
  constructor(
    private readonly folder: string,
    private readonly clock: Clock,
  ) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  send(to: string, subject: string, text: string): void {
    const time = new Date(this.clock()).toISOString();
    const name = `${time.replaceAll(':', '-')}-${randomUUID().slice(0, 8)}.txt`;
    const lines = [`Кому: ${to}`, `Тема: ${subject}`, `Дата: ${time}`, '', text, ''];
    writeFileSync(join(this.folder, name), lines.join('\n'), { mode: 0o600 });
  }
}

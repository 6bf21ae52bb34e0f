import type { CryptoRecord } from '../crypto-record';
import { handleHandoff } from './handoff-state';
import { freeze, workingCopy } from './record-copy';

/** Stores a record as the real stores do: a failed operation doesn't change it. */
export class TestRecord {
  constructor(
    readonly userId: string,
    public record: CryptoRecord = { id: 'device', publicKey: 'key', state: 'state' },
  ) {}

  // biome-ignore lint/suspicious/noExplicitAny: the results differ from operation to operation
  async run(op: string, input: Record<string, unknown> = {}): Promise<any> {
    const record = workingCopy(freeze(structuredClone(this.record)));
    const result = await handleHandoff(this.userId, record, op, structuredClone(input));
    this.record = JSON.parse(JSON.stringify(record));
    return result;
  }
}

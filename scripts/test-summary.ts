/*
 * Condenses a finished Vitest run into one JSON object, counts beside readable failure texts,
 * which scripts/test.mjs parses and adds to those of its other runs.
 */
import { writeFileSync } from 'node:fs';
import { relative } from 'node:path';
import type { Reporter, SerializedError, TestModule } from 'vitest/node';

const describe = ({ name, message, stack }: SerializedError) => stack ?? `${name}: ${message}`;

/** Leaves what a run came to in the file that NADRI_TEST_SUMMARY names. */
export default class TestSummary implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], strayErrors: readonly SerializedError[]): void {
    const totals = { passed: 0, failed: 0, skipped: 0 };
    const failures: string[] = [];
    for (const module of modules) {
      const name = relative('', module.moduleId);
      // Errors of a module or suite itself, such as a failed import or beforeAll hook, belong to
      // no test: "failed" can stay 0 while failures has entries.
      const errors = [module, ...module.children.allSuites()].flatMap((part) => part.errors());
      failures.push(...errors.map((error) => `${name}\n${describe(error)}`));
      for (const test of module.children.allTests()) {
        const { state, errors = [] } = test.result();
        // Vitest's other states are the very keys of totals; without this mapping "pending" would
        // add a NaN entry.
        totals[state === 'pending' ? 'skipped' : state]++;
        if (state === 'failed')
          failures.push([`${name} > ${test.fullName}`, ...errors.map(describe)].join('\n'));
      }
    }
    failures.push(...strayErrors.map((error) => `outside every test: ${describe(error)}`));
    writeFileSync(process.env['NADRI_TEST_SUMMARY'] as string, JSON.stringify({ ...totals, failures }));
  }
}

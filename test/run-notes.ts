/*
 * When a run ends, the reporter puts the tests of all modules into one list and prints up to three
 * groups of lines, relying on `missing` and `isPastLimit` in the tests' metadata for the last two.
 */
import type { Reporter, TestCase, TestModule } from 'vitest/node';

/** Lists at the end what a successful run would hide: flaky and skipped tests. `npm test` repeats these lines. */
export class RunNotes implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const tests = modules.flatMap((module) => [...module.children.allTests()]);
    const lines = [
      ...tests.filter((test) => test.diagnostic()?.flaky).map((test) => `FLAKY   ${fileOf(test)}: ${test.fullName}`),
      ...countBy(tests, (test) => test.meta().missing?.join(', ')).map(
        ([programs, count]) => `SKIPPED ${count === 1 ? '1 test that needs' : `${count} tests that need`} ${programs}`,
      ),
      ...countBy(tests, (test) => (test.meta().isPastLimit ? fileOf(test) : undefined)).map(
        ([file]) => `NOT RUN ${file}: the time was up`,
      ),
    ];
    if (lines.length > 0) console.log(lines.join('\n'));
  }
}

const fileOf = ({ module }: TestCase): string => module.relativeModuleId;

/**
 * Tests without a key, or with an empty one, are left out. The keys keep the order in which they
 * first appear: a, b, a gives [a, 2], [b, 1].
 */
function countBy(tests: readonly TestCase[], keyOf: (test: TestCase) => string | undefined): [string, number][] {
  const counts = new Map<string, number>();
  for (const test of tests) {
    const key = keyOf(test);
    if (key) counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return [...counts];
}

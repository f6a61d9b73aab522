import type { Reporter, TestModule } from 'vitest/node';

/** Says at the end how many tests were skipped for want of a program. `npm test` repeats these lines. */
export class MissingPrograms implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const counts = new Map<string, number>();
    for (const module of modules) {
      for (const test of module.children.allTests('skipped')) {
        const missing = test.meta().missing?.join(', ');
        if (missing) counts.set(missing, (counts.get(missing) ?? 0) + 1);
      }
    }
    for (const [missing, count] of counts) {
      console.log(`SKIPPED ${count === 1 ? '1 test that needs' : `${count} tests that need`} ${missing}`);
    }
  }
}

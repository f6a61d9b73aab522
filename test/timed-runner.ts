// Skips end-to-end tests that would start after the time limit of `npm test`.
import { test, TestRunner, type RunnerTask } from 'vitest';

declare module 'vitest' {
  interface TaskMeta {
    isPastLimit?: boolean;
  }
}

/** In milliseconds since 1970. */
const LIMIT_MS = Number(process.env.TESTS_UNTIL_MS ?? Infinity);
const PAST_LIMIT = { skip: true, meta: { isPastLimit: true } };

export default class TimedRunner extends TestRunner {
  override importFile(...[path, source]: Parameters<TestRunner['importFile']>): unknown {
    // oxlint-disable-next-line vitest/expect-expect, vitest/no-conditional-tests -- stands for the file, which isn't loaded
    if (source === 'collect' && Date.now() > LIMIT_MS) return test('all tests', PAST_LIMIT, () => {});
    return super.importFile(path, source);
  }

  override async onBeforeRunTask(task: RunnerTask): Promise<void> {
    if (Date.now() > LIMIT_MS) {
      task.mode = 'skip';
      task.meta.isPastLimit = true;
    }
    await super.onBeforeRunTask(task);
  }
}

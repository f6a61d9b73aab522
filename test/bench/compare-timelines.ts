import type { Page } from 'playwright-core';
import { openBrowserPage } from './browser-page.ts';
import type { TimelineSide, TimelineTask } from './timeline-page.tsx';

/** Outside the module, since a runner may load the modules of each row anew. */
const shared = globalThis as { timelinePage?: Promise<Page> };

interface TimelinePage {
  runTimelineTask(task: TimelineTask, side: TimelineSide): Promise<void>;
}

/** Both sides go through the same number of frames, so that the slower one is the one that drops some. */
export async function compareTimelines(name: string, peer: string, task: TimelineTask) {
  const page = await (shared.timelinePage ??= openBrowserPage('test/bench/timeline-page.tsx'));
  await page.waitForFunction(() => 'runTimelineTask' in globalThis);
  const run = (side: TimelineSide) =>
    page.evaluate(([what, on]) => (globalThis as unknown as TimelinePage).runTimelineTask(what, on), [
      task,
      side,
    ] as const);
  return { name, peer, atLeast: 0.95, ours: () => run('ours'), theirs: () => run('theirs') };
}

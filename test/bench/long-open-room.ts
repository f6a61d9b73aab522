// Two devices: one has had the main chat open while 20,000 messages arrived, the other has just been reloaded.
import type { CDPSession, Page } from 'playwright-core';
import { arrive, pour, reload, SETTLED_MS } from './chat.ts';

const MESSAGES = 20_000;
/** Sent before measuring, because a page that has just started still loads and compiles code. */
const WARM_UP = 250;
const BETWEEN_MS = 100;
const AFTERWARDS_MS = 1_000;

export interface MeasuredPage {
  /** How long the main thread works on a new message, in milliseconds. */
  readonly timeOfNew: () => Promise<number>;
  /** The size of the JavaScript heap, in bytes. */
  readonly memory: () => Promise<number>;
}

interface Rooms {
  readonly open: MeasuredPage;
  readonly reloaded: MeasuredPage;
}

export async function longOpenRoom(): Promise<Rooms> {
  const pages = await Promise.all([arrive('farid'), arrive('greta')]);
  await pour(pages, MESSAGES);
  const [open, reloaded] = pages;
  await reload(reloaded);
  await reloaded.waitForTimeout(SETTLED_MS);
  await pour(pages, WARM_UP);
  await reloaded.waitForTimeout(SETTLED_MS);
  return { open: await measured(open), reloaded: await measured(reloaded) };
}

async function measured(page: Page): Promise<MeasuredPage> {
  const session = await page.context().newCDPSession(page);
  // CPU time instead of elapsed time, because other programs may use the processor.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return {
    timeOfNew: async () => {
      const before = await metric(session, 'TaskDuration');
      for (let message = 0; message < 10; message++) {
        // Doesn't wait until the page shows it: checking that would cost more than showing it.
        await pour([], 1);
        await page.waitForTimeout(BETWEEN_MS);
      }
      await page.waitForTimeout(AFTERWARDS_MS);
      return 100 * ((await metric(session, 'TaskDuration')) - before);
    },
    memory: async () => {
      await session.send('HeapProfiler.collectGarbage');
      return metric(session, 'JSHeapUsedSize');
    },
  };
}

async function metric(session: CDPSession, wanted: string): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === wanted)?.value ?? Number.NaN;
}

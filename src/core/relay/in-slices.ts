import { steadyMs } from '../clock.ts';
import { nextTask } from '../store/next-task.ts';

const SLICE_MS = 5;

/** Applies a function to each item in order, and lets the page draw and react every few milliseconds. */
export async function mapInSlices<Item, Result>(
  items: readonly Item[],
  apply: (item: Item, index: number) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  let sliceStartMs = steadyMs();
  for (const [index, item] of items.entries()) {
    results.push(apply(item, index));
    if (index < items.length - 1 && steadyMs() - sliceStartMs >= SLICE_MS) {
      await yieldToPage();
      sliceStartMs = steadyMs();
    }
  }
  return results;
}

/** Timers wait at least 4 ms once they follow each other, and a second in a hidden tab. */
function yieldToPage(): Promise<void> {
  const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } };
  return scheduler?.yield?.() ?? new Promise(nextTask);
}

import { steadyMs } from '../clock.ts';
import { nextTask } from '../store/next-task.ts';

const SLICE_MS = 5;

/** Applies a function to each item in order, and lets the page render and react every few milliseconds. */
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

/**
 * Like `mapInSlices`, for asynchronous work: starts the items in order, up to `width` at a time. The first error
 * rejects the result, and no further item is started.
 */
export async function mapAbreast<Item, Result>(
  items: readonly Item[],
  width: number,
  apply: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  let next = 0;
  const work = async () => {
    while (next < items.length) {
      await giveWay();
      const index = next++;
      if (index >= items.length) return;
      try {
        results[index] = await apply(items[index]!, index);
      } catch (error) {
        next = items.length;
        throw error;
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(width, items.length) }, work));
  return results;
}

/** Collects all items of an iterable, with pauses for the page. */
export async function collectInSlices<Item>(items: Iterable<Item>): Promise<Item[]> {
  const collected: Item[] = [];
  for (const item of items) {
    collected.push(item);
    await giveWay();
  }
  return collected;
}

let lastYieldMs = 0;

/** Call it before each step of long work: it lets the page render and react when the last pause was too long ago. */
export async function giveWay(): Promise<void> {
  while (steadyMs() - lastYieldMs >= SLICE_MS) {
    await yieldToPage();
    lastYieldMs = steadyMs();
  }
}

/**
 * Not with timers, since chained ones wait at least 4 ms, and a second in a hidden tab. Not with `scheduler.yield()`
 * either, since it can hold back the next frame for up to 100 ms.
 */
const yieldToPage = (): Promise<void> => new Promise(nextTask);

/** Of all composers together: more would slow each other down. */
const MAX_PARALLEL_UPLOADS = 3;

let free = MAX_PARALLEL_UPLOADS;
const waiting: (() => void)[] = [];

/** Waits for a place, first come first served, and gives it back afterwards. */
export async function inUploadSlot<Result>(work: () => Promise<Result>): Promise<Result> {
  if (free > 0) free--;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else free++;
  }
}

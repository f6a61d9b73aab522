// With thousands of members a guestbook is the largest thing that relays send. One of them sends it whole; the others are
// asked only for what it lacks.
import { sleep } from '#src/core/clock.ts';
import type { PlaneWalkResult } from './walk-plane-pages.ts';

/** A relay that answers later than this has its own walk. */
const RECENT_SECS = 600;
/** A slow relay must not hold up what else the others are asked for. */
const PATIENCE_MS = 30_000;

interface WholeWalk {
  /** In the relays' seconds. */
  readonly began: number;
  /** How far back the entries go that came, in seconds; nothing when some may be missing. */
  readonly oldest: Promise<number | undefined>;
}

const wholeWalks = new Map<string, WholeWalk>();

export const forgetGuestbookWalks = (): void => wholeWalks.clear();

/** `walk` gets the second down to which another relay has sent everything. `isSpared` when there was such a relay. */
export async function shareGuestbookWalk(
  guestbook: string,
  began: number,
  walk: (coveredDownTo?: number) => Promise<PlaneWalkResult>,
): Promise<PlaneWalkResult & { readonly isSpared: boolean }> {
  for (;;) {
    const other = wholeWalks.get(guestbook);
    if (!other || began - other.began > RECENT_SECS) break;
    const isOver = new AbortController();
    const oldest = await Promise.race([other.oldest, sleep(PATIENCE_MS, isOver.signal).then(() => undefined)]);
    isOver.abort();
    if (oldest !== undefined) return { ...(await walk(oldest)), isSpared: true };
    // Whoever comes first takes its place.
    if (wholeWalks.get(guestbook) === other) wholeWalks.delete(guestbook);
  }
  const own = walk();
  const oldest = own.then(
    // Where its budget was spent, the next one goes on.
    ({ isTruncated, oldest: last, stoppedAt, total }) =>
      total > 0 && (!isTruncated || stoppedAt !== undefined) ? last : undefined,
    () => undefined,
  );
  wholeWalks.set(guestbook, { began, oldest });
  return { ...(await own), isSpared: false };
}

// With thousands of members a guestbook is the largest thing that relays send. One of them sends it whole; the others are
// asked only for what it lacks.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { PlaneWalkResult } from './walk-plane-pages.ts';

/** A relay that answers later than this has its own walk. */
const RECENT_SECS = 600;
/** Many relays count requests, so the next page can take half a minute. */
const PATIENCE_MS = 45_000;

interface WholeWalk {
  /** In the relays' seconds. */
  readonly began: number;
  /** How far back the entries go that came, in seconds; nothing when some may be missing. */
  readonly oldest: Promise<number | undefined>;
}

/** What has come of a guestbook, whichever relay sent it. */
export interface GuestbookPages {
  readonly entryCount: number;
  /** When the last page came, by the steady clock. */
  readonly heardMs: number;
}

const wholeWalks = new Map<string, WholeWalk>();
const pages = new Map<string, GuestbookPages>();

export const guestbookPages = (guestbook: string): GuestbookPages | undefined => pages.get(guestbook);

/** `newCount`: how many entries this device did not have. */
export function noteGuestbookPage(guestbook: string, newCount: number): void {
  const entryCount = (pages.get(guestbook)?.entryCount ?? 0) + newCount;
  pages.set(guestbook, { entryCount, heardMs: steadyMs() });
}

export function forgetGuestbookWalks(): void {
  wholeWalks.clear();
  pages.clear();
}

/** `walk` gets the second down to which another relay has sent everything. `isSpared` when there was such a relay. */
export async function shareGuestbookWalk(
  guestbook: string,
  began: number,
  walk: (coveredDownTo?: number) => Promise<PlaneWalkResult>,
): Promise<PlaneWalkResult & { readonly isSpared: boolean }> {
  for (;;) {
    const other = wholeWalks.get(guestbook);
    if (!other || began - other.began > RECENT_SECS) break;
    const oldest = await outcomeOf(guestbook, other);
    if (oldest !== undefined) return { ...(await walk(oldest)), isSpared: true };
    // Whoever comes first takes its place.
    if (wholeWalks.get(guestbook) === other) wholeWalks.delete(guestbook);
  }
  const own = walk();
  const oldest = own.then(
    ({ isTruncated, oldest: last, stoppedAt, total }) => {
      // Where its budget was spent, the next one goes on.
      if (total === 0 || (isTruncated && stoppedAt === undefined)) return undefined;
      return stoppedAt ?? last - 1;
    },
    () => undefined,
  );
  wholeWalks.set(guestbook, { began, oldest });
  return { ...(await own), isSpared: false };
}

/** Nothing when no more pages come. */
async function outcomeOf(guestbook: string, { oldest }: WholeWalk): Promise<number | undefined> {
  const isOver = new AbortController();
  const silence = async () => {
    let silentMs = 0;
    do {
      await sleep(PATIENCE_MS - silentMs, isOver.signal);
      silentMs = steadyMs() - (pages.get(guestbook)?.heardMs ?? -Infinity);
    } while (!isOver.signal.aborted && silentMs < PATIENCE_MS);
    return undefined;
  };
  const outcome = await Promise.race([oldest, silence()]);
  isOver.abort();
  return outcome;
}

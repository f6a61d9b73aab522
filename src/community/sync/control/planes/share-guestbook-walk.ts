// With thousands of members, a guestbook is the largest thing that relays send. One of them sends all of it, and the
// others are only asked for what that one lacks.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { PlaneWalkResult } from './walk-plane-pages.ts';

/** A relay that answers later than this is read completely. */
const RECENT_SECS = 600;
/** Many relays limit the rate of requests, so the next page can take half a minute. */
const PATIENCE_MS = 45_000;

interface WholeWalk {
  /** In seconds of relay time. */
  readonly began: number;
  /** The second down to which all entries have arrived. `undefined` if some may be missing. */
  readonly oldest: Promise<number | undefined>;
}

/** What has arrived of a guestbook so far, from any relay. */
export interface GuestbookPages {
  readonly entryCount: number;
  /** When the last page arrived, in steady time. */
  readonly heardMs: number;
}

const wholeWalks = new Map<string, WholeWalk>();
const pages = new Map<string, GuestbookPages>();

export const guestbookPages = (guestbook: string): GuestbookPages | undefined => pages.get(guestbook);

/** `newCount`: how many entries were new to this device. */
export function noteGuestbookPage(guestbook: string, newCount: number): void {
  const entryCount = (pages.get(guestbook)?.entryCount ?? 0) + newCount;
  pages.set(guestbook, { entryCount, heardMs: steadyMs() });
}

export function forgetGuestbookWalks(): void {
  wholeWalks.clear();
  pages.clear();
}

/**
 * `walk` gets the second down to which another relay has sent everything. `isSpared`: whether there was such a relay.
 */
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
    // The first caller to get here takes its place.
    if (wholeWalks.get(guestbook) === other) wholeWalks.delete(guestbook);
  }
  const walking = walk();
  const oldest = walking.then(
    ({ isTruncated, oldest: last, stoppedAt, total }) => {
      // If it stopped because its budget was used up, the next walk continues there.
      if (total === 0 || (isTruncated && stoppedAt === undefined)) return undefined;
      return stoppedAt ?? last - 1;
    },
    () => undefined,
  );
  wholeWalks.set(guestbook, { began, oldest });
  return { ...(await walking), isSpared: false };
}

/** Resolves to `undefined` if no more pages arrive. */
async function outcomeOf(guestbook: string, { oldest }: WholeWalk): Promise<number | undefined> {
  const controller = new AbortController();
  const silence = async () => {
    let silentMs = 0;
    do {
      await sleep(PATIENCE_MS - silentMs, controller.signal);
      silentMs = steadyMs() - (pages.get(guestbook)?.heardMs ?? -Infinity);
    } while (!controller.signal.aborted && silentMs < PATIENCE_MS);
    return undefined;
  };
  const outcome = await Promise.race([oldest, silence()]);
  controller.abort();
  return outcome;
}

// Authors whose messages under old keys aren't shown yet, because they are being looked up in the member lists. Shown
// immediately, the messages of people who were locked out would appear and then collapse.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { isOnline } from '#src/shell/routes/online.ts';

/** Members whom only an old list names shouldn't have to wait longer. */
const HOLD_MS = 20_000;
/** Releases people together who were asked for at nearly the same time. */
const GATHER_MS = 500;

/** Until when each author is held back, on the steady clock. */
export type HeldAuthors = ReadonlyMap<Pubkey, number>;

/** Each map is replaced when authors are released, so that screens judge their messages again. */
const held = new Map<CommunityId, Map<Pubkey, number>>();
const timed = new Set<CommunityId>();
const releases = new Listeners();
const holds = new Listeners<[CommunityId]>();

export const subscribeHeldAuthors = (listener: () => void): Release => releases.subscribe(listener);

/** Called when an author is held back. */
export const subscribeHolds = (listener: (idHex: CommunityId) => void): Release => holds.subscribe(listener);

export function heldAuthors(idHex: CommunityId): HeldAuthors {
  return heldIn(idHex);
}

export const isHeld = (authors: HeldAuthors, author: Pubkey): boolean => steadyMs() < (authors.get(author) ?? 0);

/** Whether the author was held back for the whole time and is still being looked up. */
export const isLookupLong = (authors: HeldAuthors, author: Pubkey): boolean =>
  (authors.get(author) ?? 0) > 0 && !isHeld(authors, author);

/** Whether screens have been waiting for someone's lookup, however long it takes. */
export const isLookupAwaited = (idHex: CommunityId): boolean => [...heldIn(idHex).values()].some((ms) => ms > 0);

/**
 * Only the first call for each author has an effect, so that no message disappears again. `isSearching`: whether a
 * result can be expected.
 */
export function holdBack(idHex: CommunityId, author: Pubkey, isSearching: boolean): void {
  const authors = heldIn(idHex);
  if (authors.has(author)) return;
  const isExpected = isSearching && isOnline();
  authors.set(author, isExpected ? steadyMs() + HOLD_MS : 0);
  if (!isExpected) return;
  if (!timed.has(idHex)) void releaseInTime(idHex);
  holds.notify(idHex);
}

/** Called when a search can't be completed now. */
export function releaseAuthors(idHex: CommunityId): void {
  if (!isLookupAwaited(idHex)) return;
  held.set(idHex, new Map([...heldIn(idHex).keys()].map((author) => [author, 0])));
  releases.notify();
}

async function releaseInTime(idHex: CommunityId): Promise<void> {
  timed.add(idHex);
  for (;;) {
    const endsMs = [...heldIn(idHex).values()].filter((ms) => ms > steadyMs());
    if (endsMs.length === 0) break;
    await sleep(Math.min(...endsMs) - steadyMs() + GATHER_MS);
    held.set(idHex, new Map(heldIn(idHex)));
    releases.notify();
  }
  timed.delete(idHex);
}

function heldIn(idHex: CommunityId): Map<Pubkey, number> {
  registerExitReset('held authors', () => held.clear());
  const authors = held.get(idHex) ?? new Map<Pubkey, number>();
  held.set(idHex, authors);
  return authors;
}

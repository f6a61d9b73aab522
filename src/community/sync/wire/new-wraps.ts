import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { WrittenIdSet } from '#src/core/store/written-id-set.ts';
import { filterUnseenPlaneWraps } from '../store/seen-wraps.ts';

/** Wraps that are currently being opened and stored. */
const held = new Set<string>();

/**
 * Filters wraps that were already opened or are being processed, because relays send the same ones concurrently and
 * opening them is expensive. After a release, the others can be processed again.
 */
export async function holdNewWraps(
  wraps: readonly NostrEvent[],
): Promise<{ readonly wraps: readonly NostrEvent[]; readonly release: Release }> {
  const fresh = (await filterUnseenPlaneWraps(wraps)).filter((wrap) => !held.has(copyOf(wrap)));
  for (const wrap of fresh) held.add(copyOf(wrap));
  return {
    wraps: fresh,
    release: () => {
      for (const wrap of fresh) held.delete(copyOf(wrap));
    },
  };
}

const heard = new WrittenIdSet();

/**
 * The wraps since that time that are received for the first time. Their content may already be known, because reading a
 * channel's history can be faster but doesn't trigger notifications.
 */
export const noteFirstHeard = (wraps: readonly NostrEvent[], sinceSecs: number): NostrEvent[] =>
  wraps.filter(({ created_at: secs, id }) => secs >= sinceSecs && heard.addNew(id));

/** Includes the signature, which the id doesn't cover: a copy with an invalid one must not hide the valid one. */
const copyOf = ({ id, sig }: NostrEvent): string => id + sig;

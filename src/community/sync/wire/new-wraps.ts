import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { WrittenIdSet } from '#src/core/store/written-id-set.ts';
import { filterUnseenPlaneWraps } from '../store/seen-wraps.ts';

/** Being opened and stored at the moment. */
const held = new Set<string>();

/**
 * The wraps that nobody has opened before, or has in hand. Relays send the same ones side by side, and opening them is
 * what costs; the others can have them again after the release.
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
 * The wraps written since then that come for the first time. Some of them may be known: whoever reads a channel's history
 * can be faster, and notifies nobody.
 */
export const noteFirstHeard = (wraps: readonly NostrEvent[], sinceSecs: number): NostrEvent[] =>
  wraps.filter(({ created_at: secs, id }) => secs >= sinceSecs && heard.addNew(id));

/** The id doesn't cover the signature: a copy with a false one must not stand in for the true one. */
const copyOf = ({ id, sig }: NostrEvent): string => id + sig;

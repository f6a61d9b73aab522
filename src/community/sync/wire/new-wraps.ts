import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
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
  const fresh = (await filterUnseenPlaneWraps(wraps)).filter(({ id }) => !held.has(id));
  for (const { id } of fresh) held.add(id);
  return {
    wraps: fresh,
    release: () => {
      for (const { id } of fresh) held.delete(id);
    },
  };
}

// Remembers which wraps have been opened, because relays send them again for two days and longer.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { BoundedSet } from '#src/core/bounded-set.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { dmOpenedWrapsPrefix, formerDmOpenedWraps } from '#src/core/names/kv-prefixes.ts';
import { WrapIdSet } from '#src/community/sync/store/seen-wraps.ts';

const CHUNKS = 64;
const MAX_HISTORY = 20_000;

/** By account. */
const opened = new BoundedMap<Pubkey, WrapIdSet>(4);
/**
 * Wraps of the history aren't requested again. They only repeat because several relays send them, so they needn't be
 * stored.
 */
const openedOfHistory = new BoundedSet<string>(MAX_HISTORY);

export async function filterUnopenedWraps<Wrap extends { readonly id: string }>(
  pubkey: Pubkey,
  wraps: readonly Wrap[],
): Promise<Wrap[]> {
  const known = openedBy(pubkey);
  await known.ready();
  return wraps.filter(({ id }) => !known.has(id) && !openedOfHistory.has(id));
}

export function markWrapsOpened(pubkey: Pubkey, ids: readonly string[], isHistory: boolean): void {
  if (!isHistory) openedBy(pubkey).add(ids);
  else for (const id of ids) openedOfHistory.add(id);
}

function openedBy(pubkey: Pubkey): WrapIdSet {
  registerExitReset('opened private wraps', reset);
  return opened.recall(
    pubkey,
    () =>
      new WrapIdSet({ prefix: dmOpenedWrapsPrefix(pubkey), formerName: formerDmOpenedWraps(pubkey), chunks: CHUNKS }),
  );
}

function reset(): void {
  for (const known of opened.values()) known.reset();
  openedOfHistory.clear();
}

import type { Rumor } from '#src/core/contracts/events.ts';
import { outboxKey } from '#src/core/names/kv-prefixes.ts';
import { isLargeEvent } from '#src/core/publish/large-event.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { MUTE_LIST_KIND } from './mute-list.ts';

/**
 * The block lists that older versions have stored on the device, although relays refused them because of their size.
 * What they contain continues to apply on this device (`keepRefusedEdition`). That isn't so for other lists: there the
 * device's edition always counts, because a relay that is gone may have accepted it, and the others' would lose entries.
 */
export async function refusedBlockLists(
  stored: readonly Rumor[],
  onRelays: readonly Rumor[],
): Promise<readonly Rumor[]> {
  const published = onRelays.filter(({ kind }) => kind === MUTE_LIST_KIND).map(({ id }) => id);
  // The device's edition may be the only copy.
  if (published.length === 0) return [];
  const large = stored.filter(
    (event) => event.kind === MUTE_LIST_KIND && !published.includes(event.id) && isLargeEvent(event),
  );
  // What is in the outbox may still be accepted.
  const waiting = await Promise.all(large.map(({ id }) => getLocalDb().kv.get(outboxKey(id)))).catch(() => []);
  return large.filter((_, at) => !waiting[at]);
}

/*
 * Asks the relays which of the given events have been deleted, in groups of up to 150 events.
 * Failed requests are left out by `fanOutQuery`, so an empty result doesn't prove that nothing was
 * deleted.
 */
import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { dedupeEvents, type DiscoverPool, fanOutQuery } from '../fan-out-query.ts';

const EVENTS_PER_FILTER = 150;

/** The deletions of these events by their own authors. */
export async function fetchDeletions(
  pool: DiscoverPool,
  relays: readonly string[],
  events: readonly NostrEvent[],
  signal?: AbortSignal,
): Promise<NostrEvent[]> {
  // 400 events give groups of 150, 150 and 100. The set names an author with several events only
  // once.
  const groups = chunksOf(events, EVENTS_PER_FILTER).map((some) => [
    { kinds: [DELETION_KIND], authors: [...new Set(some.map(({ pubkey }) => pubkey))], '#e': some.map(({ id }) => id) },
  ]);
  const answers = groups.length > 0 ? await fanOutQuery(pool, relays, groups, signal) : [];
  return dedupeEvents(answers).filter(({ kind }) => kind === DELETION_KIND);
}

import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';

export interface EventSource {
  readonly nostr: Pick<RelayPool, 'query'>;
  readonly eventStore: Promise<EventStore>;
}

/** Returns the stored event immediately. Also queries the relays, for the next time. */
export async function readDeviceFirst(
  source: EventSource,
  filter: NostrFilter,
  signal: AbortSignal,
): Promise<Rumor | undefined> {
  const [stored] = await (await source.eventStore).query([filter], { signal });
  const asked = askRelays(source, filter, signal);
  if (!stored) return asked;
  asked.catch(() => {}); // The stored event is used.
  return stored;
}

export async function readRelaysFirst(
  source: EventSource,
  filter: NostrFilter,
  signal: AbortSignal,
): Promise<Rumor | undefined> {
  const found = await askRelays(source, filter, signal);
  return found ?? (await (await source.eventStore).query([filter], { signal }))[0];
}

async function askRelays(
  { nostr, eventStore }: EventSource,
  filter: NostrFilter,
  signal: AbortSignal,
): Promise<Rumor | undefined> {
  const [found] = await nostr.query([{ ...filter, limit: 1 }], { signal });
  // The store keeps the newer one of two versions.
  if (found) (await eventStore).event(found).catch(() => {});
  return found;
}

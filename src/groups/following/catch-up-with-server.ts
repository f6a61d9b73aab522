import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { READ_TIMEOUT_MS } from '../data/read-from-relay.ts';
import { GROUP_UNREAD_KINDS } from './group-unread.ts';

const FILTERS_A_REQUEST = 10;
const MESSAGES_A_GROUP = 30;

interface Sources {
  readonly nostr: Pick<RelayPool, 'relay'>;
  readonly eventStore: Promise<EventStore>;
}

const underway = new Set<RelayUrl>();

/** Fetches the newest messages of these groups. Never rejects. */
export async function catchUpWithServer(
  { eventStore, nostr }: Sources,
  relay: RelayUrl,
  groupIds: readonly string[],
): Promise<void> {
  if (underway.has(relay)) return;
  underway.add(relay);
  syncLog('wire', `nip29 server ${relay} back on the wire — pulling newest pages`);
  const filters = groupIds.map((id) => ({ kinds: GROUP_UNREAD_KINDS, '#h': [id], limit: MESSAGES_A_GROUP }));
  const keep = async (events: readonly NostrEvent[]) => {
    const store = await eventStore;
    await Promise.allSettled(events.map((event) => store.event(event, { relay })));
    announceWireScopes(new Set(events.map(({ tags }) => groupScope(tagValue(tags, 'h') ?? ''))));
  };
  await Promise.allSettled(
    chunksOf(filters, FILTERS_A_REQUEST).map((some) =>
      nostr.relay(relay).query(some, { timeoutMs: READ_TIMEOUT_MS }).then(keep),
    ),
  );
  underway.delete(relay);
}

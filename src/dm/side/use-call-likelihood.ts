import { skipToken, useQuery } from '@tanstack/react-query';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { FOLLOW_LIST_KIND, followListPubkeys } from '#src/accounts/lists/follows/follow-list.ts';
import { pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { LEGACY_MESSAGE_KIND } from '../legacy/legacy-messages.ts';
import { countDm17Unread } from '../read-marks/count-unread.ts';
import { isDmSynced } from '../store/synced-marks.ts';

/** Whether the peer follows the account. */
const dmPeerFollowsKey = (pubkey = '', peer = '') => ['dm-call-peer-follows', pubkey, peer] as const;
/** Whether the peer has ever written to the account. */
const dmPeerWroteKey = (pubkey = '', peer = '') => ['dm-call-peer-wrote', pubkey, peer] as const;

export type CallLikelihood = 'likely' | 'unlikely' | 'unknown';

const FOLLOWS_STALE_MS = 60_000;
const WROTE_STALE_MS = 15_000;
const RELAY_TIMEOUT_MS = 5_000;

/**
 * Whether the peer will notice a call, because apps ignore calls from strangers. `hasWritten`: the open conversation
 * contains a message from them.
 */
export function useDmCallPeerLikelihood(peer: Pubkey | undefined, hasWritten: boolean): CallLikelihood {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const self = useCurrentUser().user?.pubkey;
  const pair = self && peer && peer !== self ? { self, peer } : undefined;
  const isSynced = isDmSynced('nip17', self);
  const { data: follows } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmPeerFollowsKey(self, peer),
    queryFn: pair ? async ({ signal }) => followsBack(nostr, await eventStore, pair, signal) : skipToken,
    staleTime: FOLLOWS_STALE_MS,
  });
  const { data: wrote } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmPeerWroteKey(self, peer),
    queryFn: pair && isSynced && !hasWritten ? async () => hasEverWritten(await eventStore, pair) : skipToken,
    staleTime: WROTE_STALE_MS,
  });
  if (!pair) return 'unknown';
  if (hasWritten || wrote || follows) return 'likely';
  return isSynced && wrote === false && follows === false ? 'unlikely' : 'unknown';
}

interface Pair {
  readonly self: Pubkey;
  readonly peer: Pubkey;
}

/** Resolves to null when the peer's list isn't found. */
async function followsBack(
  nostr: RelayPool,
  store: EventStore,
  { peer, self }: Pair,
  signal: AbortSignal,
): Promise<boolean | null> {
  const filter = { kinds: [FOLLOW_LIST_KIND], authors: [peer], limit: 1 };
  const stored = await store.query([filter], { signal });
  if (followListPubkeys(stored[0]).includes(self)) return true;
  const stop = AbortSignal.any([signal, AbortSignal.timeout(RELAY_TIMEOUT_MS)]);
  const found = await nostr.query([filter], { signal: stop }).catch(() => []);
  const list = pickNewestReplaceable([...found, ...stored], peer, FOLLOW_LIST_KIND);
  return list ? followListPubkeys(list).includes(self) : null;
}

async function hasEverWritten(store: EventStore, { peer, self }: Pair): Promise<boolean> {
  if ((await countDm17Unread(self, [peer], -1)) > 0) return true;
  const filter = { kinds: [LEGACY_MESSAGE_KIND], authors: [peer], '#p': [self], limit: 1 };
  return (await store.query([filter])).length > 0;
}

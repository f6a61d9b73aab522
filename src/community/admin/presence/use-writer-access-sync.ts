import { useQuery } from '@tanstack/react-query';
import { useEffect, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { collectWriterMaterial, missingWriterMaterial } from '#src/community/sync/keys/collect-writer-material.ts';
import { loadWriterKeys, subscribeWriterKeys } from '#src/community/sync/keys/writer-keys.ts';
import { accessDeliveriesOf, readChannelAccessDeliveries } from '#src/community/sync/rekey/read-access-deliveries.ts';
import { nextDeliveryPollMs } from '../keys/next-delivery-poll.ts';

/** The writer keys that others have sent to this account for these restricted channels. */
const writerAccessKey = (communityId: string | null, rootEpoch: string, channelIds: string) =>
  ['tavrine', 'writer-access', communityId, rootEpoch, channelIds] as const;

const STALE_MS = 15_000;

/** Receives writer keys, which allow the account to write in restricted channels. */
export function useWriterAccessSync(community: Community | undefined): void {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const { data: state } = useControlState(community, false);
  useEffect(() => void loadWriterKeys(secretKv(getLocalDb().kv)), []);
  const wanted = useSyncExternalStore(subscribeWriterKeys, () =>
    community && state && user ? channelsWithoutWriterKey(state, community, user.pubkey).join() : '',
  );
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: writerAccessKey(community?.idHex ?? null, String(community?.rootEpoch), wanted),
    queryFn: ({ signal }) =>
      community && state && user
        ? collectWriterAccess(pool, community, state, user, wanted.split(',') as ChannelId[], signal)
        : 0,
    enabled: wanted !== '',
    staleTime: STALE_MS,
    refetchInterval: nextDeliveryPollMs,
  });
}

function channelsWithoutWriterKey(state: ControlState, { id }: Community, me: Pubkey): ChannelId[] {
  if (!state.rankedRoster) return [];
  return [...(state.writers?.values() ?? [])]
    .map(({ channel }) => channel)
    .filter((channelId) => missingWriterMaterial(state, id, channelId, me) !== undefined)
    .toSorted();
}

/** Resolves to the number of channels for which anything was received. */
async function collectWriterAccess(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  state: ControlState,
  { pubkey, signer }: SignedInUser,
  channelIds: readonly ChannelId[],
  signal: AbortSignal,
): Promise<number> {
  const { nip44 } = signer;
  if (!nip44) return 0;
  const store = secretKv(getLocalDb().kv);
  await loadWriterKeys(store);
  const opened = await readChannelAccessDeliveries(pool, community, channelIds, signal);
  let count = 0;
  for (const channelId of channelIds) {
    const deliveries = accessDeliveriesOf(opened.filter(({ channelIdHex }) => channelIdHex === channelId));
    const decrypt = (sender: Pubkey, text: string) => nip44.decrypt(sender, text, { cache: false });
    const isNew = await collectWriterMaterial(store, deliveries, state, community.id, channelId, pubkey, decrypt);
    if (isNew) count++;
  }
  return count;
}

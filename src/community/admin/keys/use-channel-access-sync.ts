// Keys and read access that other members have handed to this account.
import { useQuery } from '@tanstack/react-query';
import { useAppContext } from '#src/core/config/app-context.ts';
import { withSubscriptions } from '#src/core/config/topic-subscriptions.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import type { CommunityListAction } from '#src/community/sync/list/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import {
  adoptDeliveredKeys,
  adoptHistory,
  channelsWithHistory,
  channelsWithoutKey,
} from '#src/community/sync/rekey/adopt-delivered-keys.ts';
import { nextDeliveryLookMs } from './next-delivery-look.ts';
import { useKeyAccess } from './use-key-access.ts';

/** What members have handed out for these private channels, and of their past. */
const channelAccessKey = (communityId: string, rootEpoch: string, channels: readonly string[]) =>
  ['tavrine', 'channel-access', communityId, rootEpoch, channels.join()] as const;
const historyAccessKey = (communityId: string, rootEpoch: string, channels: readonly string[]) =>
  ['tavrine', 'history-access', communityId, rootEpoch, channels.join()] as const;

const KEYS_STALE_MS = 15_000;
const HISTORY_MS = 600_000;

/**
 * Looks for the keys of private channels that the member may see but can't open. The member follows those whose key comes
 * in: otherwise they would have no row, and nothing would tell of them. Later keys of a channel change nothing about it.
 */
export function useChannelAccessSync(community: Community): void {
  const keyAccess = useKeyAccess();
  const { updateConfig } = useAppContext();
  const access = keyAccess && {
    ...keyAccess,
    changeList: async (action: CommunityListAction) => {
      await keyAccess.changeList(action);
      if (action.type !== 'refresh-channels') return;
      const entered = action.channels.map(({ id }) => id as ChannelId);
      updateConfig((config) => withSubscriptions(config, entered, true));
    },
  };
  const { data: state } = useControlState(community, false);
  const wanted = access && state ? channelsWithoutKey(state, community, access.user.pubkey) : [];
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: channelAccessKey(community.idHex, String(community.rootEpoch), wanted),
    queryFn: ({ signal }) => (access && state ? adoptDeliveredKeys(access, community, state, wanted, signal) : 0),
    enabled: wanted.length > 0,
    staleTime: KEYS_STALE_MS,
    refetchInterval: nextDeliveryLookMs,
  });
}

/** The same for what was written in them before the member had a key. */
export function useHistoryAccessSync(community: Community): void {
  const access = useKeyAccess();
  const { data: state } = useControlState(community, false);
  const wanted = access && state ? channelsWithHistory(state, community, access.user.pubkey) : [];
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: historyAccessKey(community.idHex, String(community.rootEpoch), wanted),
    queryFn: ({ signal }) =>
      access && state
        ? adoptHistory({ ...access, pool: patientPool(access.pool) }, community, state, wanted, signal)
        : 0,
    enabled: wanted.length > 0,
    staleTime: HISTORY_MS,
    refetchInterval: HISTORY_MS,
  });
}

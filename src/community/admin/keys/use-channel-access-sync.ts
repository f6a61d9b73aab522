// Receives keys and read access that other members have sent to this account.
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
import { nextDeliveryPollMs } from './next-delivery-poll.ts';
import { useKeyAccess } from './use-key-access.ts';

/** The keys, and the read access to earlier epochs, that members have sent for these private channels. */
const channelAccessKey = (communityId: string, rootEpoch: string, channels: readonly string[]) =>
  ['tavrine', 'channel-access', communityId, rootEpoch, channels.join()] as const;
const historyAccessKey = (communityId: string, rootEpoch: string, channels: readonly string[]) =>
  ['tavrine', 'history-access', communityId, rootEpoch, channels.join()] as const;

const KEYS_STALE_MS = 15_000;
const HISTORY_MS = 600_000;

/**
 * Checks for the keys of private channels that the member may see but can't decrypt. When a key arrives, also follows
 * the channel: otherwise it wouldn't be listed anywhere. Later keys don't change that.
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
    refetchInterval: nextDeliveryPollMs,
  });
}

/** Checks for read access to messages from before the member had a channel's key. */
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

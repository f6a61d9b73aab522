import { useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { historyViewsVersion, subscribeHistoryViews } from '../keys/history-views.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList, filterViewableChannels } from '../channels/build-channel-list.ts';
import { useControlState } from './use-control-state.ts';

const NONE: readonly CommunityChannel[] = [];

/** The channels that the signed-in account may see, in display order. */
export function useCommunityChannels(community: Community | undefined, enabled = true): readonly CommunityChannel[] {
  const { data: state } = useControlState(community, enabled);
  const viewer = useCurrentUser().user?.pubkey;
  const version = useSyncExternalStore(subscribeHistoryViews, historyViewsVersion);
  return community ? listChannels(community, state, viewer, version) : NONE;
}

/**
 * Read access to earlier epochs is looked up in memory. The unused version argument makes the compiler create a new
 * list when that changes.
 */
const listChannels = (
  community: Community,
  state: ControlState | undefined,
  viewer: Pubkey | undefined,
  _historyViewsVersion: number,
): readonly CommunityChannel[] => filterViewableChannels(buildCommunityChannelList(community, state), state, viewer);

import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { requireChannelManager } from './channel-rights.ts';
import { type ChannelChange, planChannelEdition } from './plan-channel-edition.ts';

/**
 * The one way in which a channel that exists is changed. `plan` gets the community as it is when its turn comes: it refuses
 * by throwing, and returns nothing where nothing is left to do. Tells whether something was written.
 */
export const editChannel = (
  { community, pool, user }: CommunityAccess,
  channelId: ChannelId,
  plan: (state: ControlState) => ChannelChange | undefined,
): Promise<boolean> =>
  runSerialByKey(community.idHex, async () => {
    const state = await newestControlState(community);
    const change = plan(state);
    if (!change) return false;
    requireChannelManager(state, user.pubkey);
    const edition = planChannelEdition(state, community, user.pubkey, channelId, change);
    await publishControlEdition(pool, community, user.signer, edition);
    return true;
  });

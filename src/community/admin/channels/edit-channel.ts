import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { requireChannelManager } from './channel-rights.ts';
import { type ChannelChange, planChannelEdition } from './plan-channel-edition.ts';

/**
 * All changes of an existing channel go through this function. `plan` receives the latest state once it is its turn. It
 * throws to refuse, and returns `undefined` if there is nothing to change. Resolves to whether an edition was
 * published.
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

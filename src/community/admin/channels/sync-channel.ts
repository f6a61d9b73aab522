import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { planSetSync } from '../roles/ranked/plan-channel-permissions.ts';

/**
 * Syncs a channel with its category's permissions. If that isn't possible, it keeps its own; resolves to `false` if those
 * may differ. The caller must hold the community's lock.
 */
export async function syncChannel(
  { community, pool, user }: CommunityAccess,
  channelId: ChannelId,
  category: Hex64,
): Promise<boolean> {
  try {
    const state = await newestControlState(community);
    const heldIds = new Set(community.privateChannels.map(({ id }) => bytesToHex(id)));
    const edit = { state, communityId: community.id, actor: user.pubkey };
    const edition = planSetSync(edit, heldIds, channelId, category);
    await publishControlEdition(pool, community, user.signer, edition);
    return true;
  } catch (error) {
    const reason = reasonOf(error);
    syncLog('control', `#${channelId.slice(0, 8)} keeps its own rules: ${reason}`);
    const known = await newestControlState(community).catch(() => undefined);
    return known !== undefined && !known.roster.overwrites?.some(({ scope }) => scope === category);
  }
}

import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList, filterViewableChannels } from '#src/community/sync/channels/build-channel-list.ts';
import { withLegacyCategory, withLegacyPosition } from '#src/community/sync/channels/legacy-placement.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import type { EditBasis } from '../roles/edits/run-edit.ts';
import { askAndChange } from '../roles/upholding/uphold-moderation.ts';
import { noteMove } from './channel-moves.ts';
import { requireChannelManager } from './channel-rights.ts';
import { editChannel } from './edit-channel.ts';
import { resolveCategoryId, syncChannelsToCategory, withCategory, withCategoryRules } from './file-channels.ts';
import { type ChannelPlacement, countWithinCategories, planChannelOrder } from './plan-channel-order.ts';

const NEEDS_PERMISSION = {
  id: 'useCommunityActions.rearrangeNeedsPermission',
  defaultMessage: 'Rearranging channels needs the Manage-channels permission.',
};

export interface ArrangedChannel {
  readonly idHex: ChannelId;
  /**
   * Index in the list as shown to the user, including the main channel. Without ranked roles, it is stored as it is.
   */
  readonly position: number;
  /** A name or an id. Omit it for a channel outside all categories. */
  readonly category?: string | undefined;
}

/** Moves several channels. If it rejects, the channels before the failed one have been moved. */
export async function arrangeChannels(access: CommunityAccess, arranged: readonly ArrangedChannel[]): Promise<void> {
  const { community, user } = access;
  const state = await newestControlState(community);
  requireChannelManager(state, user.pubkey, NEEDS_PERMISSION);
  if (state.rankedRoster) {
    const plan = (latest: ControlState) => {
      const channels = buildCommunityChannelList(community, latest);
      const visible = filterViewableChannels(channels, latest, user.pubkey);
      const moves = arranged.map(({ category, idHex, position }) => ({
        idHex,
        position,
        categoryId: resolveCategoryId(latest, category),
      }));
      return planChannelOrder(channels, countWithinCategories(channels, visible, moves));
    };
    const preview = ({ state: latest }: EditBasis) =>
      plan(latest)
        .filter(({ hasNewCategory }) => hasNewCategory)
        .reduce((after, { categoryId, idHex }) => withCategoryRules(after, user.pubkey, idHex, categoryId), latest);
    // Planned again, because others may have moved channels while the user was asked.
    await askAndChange(access, preview, async () =>
      applyPlacements(access, plan(await newestControlState(community)), new Set(arranged.map(({ idHex }) => idHex))),
    );
    return;
  }
  for (const { category, idHex, position } of arranged.filter((channel) => state.channels.has(channel.idHex))) {
    await editChannel(access, idHex, () => ({
      metadata: (metadata) => withLegacyPosition(withLegacyCategory(metadata, category), position),
    }));
  }
}

async function applyPlacements(
  access: CommunityAccess,
  placements: readonly ChannelPlacement[],
  moved: ReadonlySet<ChannelId>,
): Promise<void> {
  for (const { categoryId, hasNewCategory, idHex, positionKey: position } of placements) {
    if (hasNewCategory && categoryId) noteMove(access, idHex, categoryId);
    await editChannel(access, idHex, () => ({
      metadata: (metadata) => ({
        ...(moved.has(idHex) ? withCategory(metadata, categoryId) : metadata),
        ...(position && { position }),
      }),
    }));
  }
  for (const categoryId of new Set(placements.map((placement) => placement.categoryId))) {
    const filed = placements.filter((placement) => placement.hasNewCategory && placement.categoryId === categoryId);
    if (!categoryId || filed.length === 0) continue;
    await syncChannelsToCategory(
      access,
      filed.map(({ idHex }) => idHex),
      categoryId,
    );
  }
}

import { MAX_CATEGORIES } from '#src/community/protocol/fold/kinds/categories.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import type { ChannelCategory, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { clampIndex } from './plan-roles.ts';
import { newEntityId, type RankedEdit, rankedEdition, requireRankedRoster } from './ranked-edit.ts';
import { refusal } from './refusals.ts';

export function planCreateCategory(
  edit: RankedEdit,
  name: string,
): { readonly idHex: Hex64; readonly rumor: StreamRumor } {
  requireManageChannels(edit);
  const live = sortedCategories(edit.state);
  if (live.length >= MAX_CATEGORIES) throw refusal('tooManyCategories', { max: MAX_CATEGORIES });
  const trimmed = checkCategoryName(name);
  const last = live.flatMap(({ position }) => position ?? []).at(-1);
  const position = rankKeyBetween(last);
  if (position === undefined) throw refusal('noRoomCategory');
  const idHex = newEntityId();
  return { idHex, rumor: categoryEdition(edit, idHex, { name: trimmed, position, extra: {} }) };
}

export function planRenameCategory(edit: RankedEdit, idHex: Hex64, name: string): StreamRumor {
  const category = requireCategory(edit, idHex);
  return categoryEdition(edit, idHex, { ...category, name: checkCategoryName(name) });
}

/**
 * The moved category's edition comes last. The ones before it repair categories whose position was missing or
 * duplicated.
 */
export function planMoveCategory(edit: RankedEdit, idHex: Hex64, index: number): readonly StreamRumor[] {
  const moved = requireCategory(edit, idHex);
  const positions: string[] = [];
  const repairs = sortedCategories(edit.state)
    .filter((category) => category.idHex !== idHex)
    .flatMap((category) => {
      const last = positions.at(-1);
      if (category.position !== undefined && category.position > (last ?? '')) {
        positions.push(category.position);
        return [];
      }
      const position = rankKeyBetween(last);
      if (position === undefined) throw refusal('noRoomCategory');
      positions.push(position);
      return categoryEdition(edit, category.idHex, { ...category, position });
    });
  const at = clampIndex(index, positions.length);
  const position = rankKeyBetween(positions[at - 1], positions[at]);
  if (position === undefined) throw refusal('noRoomBetweenCategories');
  return [...repairs, categoryEdition(edit, idHex, { ...moved, position })];
}

export function planDeleteCategory(edit: RankedEdit, idHex: Hex64): StreamRumor {
  requireCategory(edit, idHex);
  return rankedEdition(edit, EDITION.category, idHex, JSON.stringify({ deleted: true }));
}

type CategoryFields = Pick<ChannelCategory, 'name' | 'position' | 'extra'>;

export const categoryEdition = (
  edit: RankedEdit,
  idHex: Hex64,
  { extra, name, position }: CategoryFields,
): StreamRumor => rankedEdition(edit, EDITION.category, idHex, JSON.stringify({ ...extra, name, position }));

function requireManageChannels({ actor, state }: RankedEdit): void {
  requireRankedRoster(state);
  if (!hasCommunityPermission(state.roster, actor, state.ownerHex, PERMISSIONS.MANAGE_CHANNELS)) {
    throw refusal('needsManageChannels');
  }
}

function requireCategory(edit: RankedEdit, idHex: Hex64): ChannelCategory {
  requireManageChannels(edit);
  const category = edit.state.categories?.get(idHex);
  if (!category || category.deleted) throw refusal('noSuchCategory');
  return category;
}

function checkCategoryName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw refusal('categoryNeedsName');
  return trimmed;
}

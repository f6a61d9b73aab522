/*
 * Turns the category editions in a pass into a map by entity id, leaving the choice of editions to
 * foldDeletable and then capping how many live categories remain.
 */
import { readCategory } from '../../editions/edition-contents.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ChannelCategory, ControlState } from '../../types.ts';
import { foldDeletable } from '../deletable-entities.ts';
import type { FoldPass } from '../fold-pass.ts';

export const MAX_CATEGORIES = 100;

export function foldCategories(pass: FoldPass): Partial<ControlState> {
  const categories = foldDeletable(pass, {
    kind: EDITION.category,
    mayWrite: pass.writtenWith(PERMISSIONS.MANAGE_CHANNELS),
    read: readCategory,
    isDeletion: ({ deleted }) => deleted,
    entryOf: (content, { entity }, deleted): ChannelCategory => ({ ...content, idHex: entity, deleted }),
    hinted: new Map(pass.source.hints.categories?.map((category) => [category.idHex, category])),
  });
  const live = [...categories.values()].filter(({ deleted }) => !deleted).map(({ idHex }) => idHex);
  // Sorting by id makes the cut independent of map order: of 103 live categories, the three with
  // the highest ids go. Deleted ones stay in the map and don't count towards the limit.
  for (const idHex of live.sort().slice(MAX_CATEGORIES)) categories.delete(idHex);
  return categories.size > 0 || pass.state.rankedRoster ? { categories } : {};
}

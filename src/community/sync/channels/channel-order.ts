import { compareTexts } from '#src/core/compare-texts.ts';
import type { ChannelCategory, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';

type Comparator = (a: CommunityChannel, b: CommunityChannel) => number;
type PositionedChannel = Pick<CommunityChannel, 'name' | 'position'>;

/** For communities with ranked roles: by category, then by position in it. */
export function compareChannelsByRank({ categories }: Pick<ControlState, 'categories'>): Comparator {
  const categoryOf = ({ categoryId }: CommunityChannel) => categoryId && categories?.get(categoryId);
  return (a, b) =>
    a.categoryId === b.categoryId
      ? compareKeys(a.positionKey, b.positionKey) || compareNames(a.name, b.name) || compareTexts(a.idHex, b.idHex)
      : compareUncategorized(categoryOf(a) || undefined, categoryOf(b) || undefined);
}

/** For communities without ranked roles. Callers group the channels by category afterwards. */
export const compareChannelsByPosition = (a: PositionedChannel, b: PositionedChannel): number =>
  (a.position ?? Number.MAX_SAFE_INTEGER) - (b.position ?? Number.MAX_SAFE_INTEGER) || a.name.localeCompare(b.name);

/** Channels without a category come first. */
const compareUncategorized = (a: ChannelCategory | undefined, b: ChannelCategory | undefined): number =>
  a && b ? compareCategories(a, b) : Number(a !== undefined) - Number(b !== undefined);

/** In display order. */
export const sortedCategories = ({ categories }: Pick<ControlState, 'categories'>): readonly ChannelCategory[] =>
  [...(categories?.values() ?? [])].filter(({ deleted }) => !deleted).sort(compareCategories);

const compareCategories = (a: ChannelCategory, b: ChannelCategory): number =>
  compareKeys(a.position, b.position) || compareNames(a.name, b.name) || compareTexts(a.idHex, b.idHex);

/** Items without a key come last. */
const compareKeys = (a: string | undefined, b: string | undefined): number =>
  a === undefined || b === undefined ? Number(a === undefined) - Number(b === undefined) : compareTexts(a, b);

/** Compares code points rather than UTF-16 units or by locale, so that all members see the same order. */
function compareNames(a: string, b: string): number {
  const [first, second] = [a, b].map((name) => Array.from(name, (character) => character.codePointAt(0) ?? 0));
  const index = first!.findIndex((character, position) => character !== second![position]);
  return index < 0 ? first!.length - second!.length : first![index]! - (second![index] ?? -1);
}

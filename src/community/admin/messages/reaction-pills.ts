import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';

/** Whether two tallies would be rendered identically. */
export const sameReactionPills = (a: readonly ReactionTally[], b: readonly ReactionTally[]): boolean =>
  a === b || (a.length === b.length && a.every((pill, index) => isSamePill(pill, b[index]!)));

const isSamePill = (a: ReactionTally, b: ReactionTally): boolean =>
  a.key === b.key &&
  a.url === b.url &&
  a.count === b.count &&
  a.mine === b.mine &&
  a.mineEventId === b.mineEventId &&
  isSameList(a.pubkeys, b.pubkeys) &&
  isSameList(a.urls, b.urls);

const isSameList = <Item>(a: readonly Item[] | undefined, b: readonly Item[] | undefined): boolean =>
  a === b || (a?.length === b?.length && a !== undefined && a.every((item, index) => item === b?.[index]));

/**
 * Wraps each tally in an object that stays the same while the tally is unchanged, so that rows can compare by identity.
 */
export function memoByTally<Key, Tally>(
  tallyOf: (key: Key) => Tally | undefined,
): (key: Key) => { readonly tally: Tally } | undefined {
  const remembered = new Map<Key, { readonly tally: Tally }>();
  return (key) => {
    const tally = tallyOf(key);
    if (tally === undefined) return undefined;
    const known = remembered.get(key);
    if (known?.tally === tally) return known;
    const next = { tally };
    remembered.set(key, next);
    return next;
  };
}

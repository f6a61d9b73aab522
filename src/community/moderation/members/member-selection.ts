import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface MemberSelection {
  readonly selected: ReadonlySet<Pubkey>;
  /** The member last toggled individually, where a range starts. */
  readonly anchor?: Pubkey | undefined;
}

export const NO_SELECTION: MemberSelection = { selected: new Set() };

/** With `range`, all members between the anchor and this one get the anchor's state. */
export function toggleMemberSelection(
  selection: MemberSelection,
  shown: readonly Pubkey[],
  pubkey: Pubkey,
  range: boolean,
): MemberSelection {
  const { anchor, selected } = selection;
  const to = shown.indexOf(pubkey);
  if (to < 0) return selection;
  const from = range && anchor !== undefined ? shown.indexOf(anchor) : -1;
  if (anchor === undefined || from < 0) {
    return { selected: withAll(selected, [pubkey], !selected.has(pubkey)), anchor: pubkey };
  }
  const between = shown.slice(Math.min(from, to), Math.max(from, to) + 1);
  return { selected: withAll(selected, between, selected.has(anchor)), anchor };
}

/** Selects all displayed members, or none if all are selected. */
export const toggleAllMembers = ({ anchor, selected }: MemberSelection, shown: readonly Pubkey[]): MemberSelection => ({
  selected: withAll(selected, shown, !shown.every((pubkey) => selected.has(pubkey))),
  anchor,
});

/** Removes members that aren't displayed. Returns the same object if nothing changes. */
export function pruneMemberSelection(selection: MemberSelection, shown: ReadonlySet<Pubkey>): MemberSelection {
  const { anchor, selected } = selection;
  const isAnchorShown = anchor === undefined || shown.has(anchor);
  if (isAnchorShown && [...selected].every((pubkey) => shown.has(pubkey))) return selection;
  return {
    selected: new Set([...selected].filter((pubkey) => shown.has(pubkey))),
    anchor: isAnchorShown ? anchor : undefined,
  };
}

function withAll(selected: ReadonlySet<Pubkey>, pubkeys: readonly Pubkey[], isChosen: boolean): Set<Pubkey> {
  const next = new Set(selected);
  for (const pubkey of pubkeys) {
    if (isChosen) next.add(pubkey);
    else next.delete(pubkey);
  }
  return next;
}

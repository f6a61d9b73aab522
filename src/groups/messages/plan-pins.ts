// A group's pins are one list that admins replace as a whole. Of two who do it at once the second wipes what the first has
// changed, unless the first or the second notices.

export interface PinChange {
  readonly ref: string;
  readonly isPinned: boolean;
}

/** The newest pin comes first. */
export function changePins(refs: readonly string[], { isPinned, ref }: PinChange): readonly string[] {
  if (refs.includes(ref) === isPinned) return refs;
  return isPinned ? [ref, ...refs] : refs.filter((other) => other !== ref);
}

/** What somebody who has seen `before` has changed by asking for `wanted`. The oldest pin comes first. */
export const pinChanges = (before: readonly string[], wanted: readonly string[]): PinChange[] => [
  ...before.filter((ref) => !wanted.includes(ref)).map((ref) => ({ ref, isPinned: false })),
  ...wanted
    .filter((ref) => !before.includes(ref))
    .map((ref) => ({ ref, isPinned: true }))
    .toReversed(),
];

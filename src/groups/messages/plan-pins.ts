// A group's pins are a single list, which admins replace as a whole. If two do so at the same time, the second
// overwrites the first one's change, unless one of them notices.

export interface PinChange {
  readonly ref: string;
  readonly isPinned: boolean;
}

/** Newest pin first. */
export function changePins(refs: readonly string[], { isPinned, ref }: PinChange): readonly string[] {
  if (refs.includes(ref) === isPinned) return refs;
  return isPinned ? [ref, ...refs] : refs.filter((other) => other !== ref);
}

/** The changes that lead from `before` to `wanted`, oldest pin first. */
export const pinChanges = (before: readonly string[], wanted: readonly string[]): PinChange[] => [
  ...before.filter((ref) => !wanted.includes(ref)).map((ref) => ({ ref, isPinned: false })),
  ...wanted
    .filter((ref) => !before.includes(ref))
    .map((ref) => ({ ref, isPinned: true }))
    .toReversed(),
];

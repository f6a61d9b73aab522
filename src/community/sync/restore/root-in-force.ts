import type { Community, HeldRoot } from '#src/community/protocol/types.ts';

/** The root that was in force at this time, in unix seconds. */
export const rootInForce = ({ heldRoots }: Pick<Community, 'heldRoots'>, secs: number): HeldRoot =>
  heldRoots
    .filter(({ retiredAt = Infinity }) => retiredAt >= secs)
    .reduce((oldest, root) => (root.epoch < oldest.epoch ? root : oldest), heldRoots[0]!);

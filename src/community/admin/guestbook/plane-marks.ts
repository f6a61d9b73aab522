// Remembers what has been done for a guestbook since the app started. Each root of a community has its own guestbook,
// and some tasks are due once for each.
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** `walked`: every relay that answered was read completely. */
type PlaneMark = 'walked' | 'restored' | 'swept' | 'carried';

const marks = new Set<string>();
const changes = new Listeners();

const nameOf = (community: Community, mark: PlaneMark): string => `${mark} ${community.idHex}@${rootNameOf(community)}`;

export const hasPlaneMark = (community: Community, mark: PlaneMark): boolean => marks.has(nameOf(community, mark));

/** Returns `false` if it was already set. */
export function setPlaneMark(community: Community, mark: PlaneMark): boolean {
  if (hasPlaneMark(community, mark)) return false;
  registerExitReset('guestbook planes', resetGuestbookPlaneMarks);
  marks.add(nameOf(community, mark));
  changes.notify();
  return true;
}

export const clearPlaneMark = (community: Community, mark: PlaneMark): void =>
  void marks.delete(nameOf(community, mark));

export const subscribePlaneMarks = (listener: () => void): Release => changes.subscribe(listener);

function resetGuestbookPlaneMarks(): void {
  marks.clear();
  changes.notify();
}

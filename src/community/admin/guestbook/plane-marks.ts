// Remembers what has been done for a guestbook since the app started. Each root of a community has its own guestbook,
// and some tasks are due once for each.
import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { areAnswersRefuted, onAnswersRefuted } from '#src/core/relay/relay-logins.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** `walked`: every relay that answered was read completely, and none has turned out to have hidden members since. */
type PlaneMark = 'walked' | 'restored' | 'swept' | 'carried';

/** When each mark was set, in steady time. */
const marks = new Map<string, number>();
const changes = new Listeners();

const nameOf = (community: Community, mark: PlaneMark): string => `${mark} ${community.idHex}@${rootNameOf(community)}`;

export function hasPlaneMark(community: Community, mark: PlaneMark): boolean {
  const setMs = marks.get(nameOf(community, mark));
  if (setMs === undefined) return false;
  return mark !== 'walked' || !community.relays.some((relay) => areAnswersRefuted(relay, setMs));
}

/** Returns `false` if it was already set. */
export function setPlaneMark(community: Community, mark: PlaneMark): boolean {
  if (hasPlaneMark(community, mark)) return false;
  registerExitReset('guestbook planes', resetGuestbookPlaneMarks);
  marks.set(nameOf(community, mark), steadyMs());
  changes.notify();
  return true;
}

export const clearPlaneMark = (community: Community, mark: PlaneMark): void =>
  void marks.delete(nameOf(community, mark));

export function subscribePlaneMarks(listener: () => void): Release {
  const releases = [changes.subscribe(listener), onAnswersRefuted(listener)];
  return () => {
    for (const release of releases) release();
  };
}

function resetGuestbookPlaneMarks(): void {
  marks.clear();
  changes.notify();
}

import type { GitActivity } from '../model/git-activities.ts';
import { gitActivityEvent } from '../model/git-activities.ts';

/**
 * Limits the size of a row, as the timeline renders rows as a whole and anybody can open a thousand tickets in a
 * minute.
 */
const MAX_GROUP = 20;

/** Consecutive activities that are shown as one row, oldest first. */
export type ActivityGroup = readonly [GitActivity, ...GitActivity[]];

/**
 * Groups similar activities without a message between them. `messageTimes`: when the surrounding messages were sent, in
 * Unix seconds, oldest first.
 */
export function groupActivities(
  activities: readonly GitActivity[],
  messageTimes: readonly number[],
): readonly ActivityGroup[] {
  const groups: [GitActivity, ...GitActivity[]][] = [];
  let passed = 0;
  for (const activity of activities.toReversed()) {
    const before = passed;
    while ((messageTimes[passed] ?? Infinity) <= activity.createdAt) passed++;
    const group = groups.at(-1);
    const last = group?.at(-1);
    const goesOn = group && group.length < MAX_GROUP && last && before === passed && readsOn(last, activity);
    if (goesOn) group.push(activity);
    else groups.push([activity]);
  }
  return groups;
}

function readsOn(last: GitActivity, next: GitActivity): boolean {
  if (last.type !== next.type || dayOf(last) !== dayOf(next)) return false;
  if (last.type === 'ci-run' || next.type === 'ci-run') return true;
  if (last.type !== 'ticket-opened') return last.ticket.id === next.ticket.id;
  return (
    last.ticket.type === next.ticket.type &&
    last.repository.coordinate === next.repository.coordinate &&
    gitActivityEvent(last).pubkey === gitActivityEvent(next).pubkey
  );
}

const dayOf = ({ createdAt }: GitActivity): string => new Date(createdAt * 1000).toDateString();

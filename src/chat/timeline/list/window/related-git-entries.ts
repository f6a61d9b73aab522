import { isGitEntry } from '#src/chat/timeline/fold/merge-timeline-entries.ts';
import type { GitEntry, TimelineEntry } from '#src/chat/timeline/fold/types.ts';
import { isSameLocalDay } from './continuation.ts';

/** Whether two neighbours tell of one thing and can share a row. */
export function areRelatedGitEntries(a: TimelineEntry, b: TimelineEntry): boolean {
  if (a.type === 'git-ticket-opened' && b.type === 'git-ticket-opened') {
    const [first, second] = [a.activity, b.activity];
    return (
      first.ticket.author === second.ticket.author &&
      first.ticket.type === second.ticket.type &&
      first.repository.coordinate === second.repository.coordinate
    );
  }
  if ((a.type === 'git-comment' && b.type === 'git-comment') || (a.type === 'git-status' && b.type === 'git-status')) {
    return a.activity.ticket.id === b.activity.ticket.id;
  }
  return a.type === 'git-ci-run' && b.type === 'git-ci-run';
}

/** The run of related entries that the one at `index` heads; nothing when it stands alone. It ends before `untilId`. */
export function relatedGitEntries(
  entries: readonly TimelineEntry[],
  index: number,
  untilId?: string,
): readonly GitEntry[] | undefined {
  const run: GitEntry[] = [];
  for (let at = index; at < entries.length; at++) {
    const entry = entries[at];
    if (!entry || !isGitEntry(entry)) break;
    const last = run.at(-1);
    if (last && (entry.id === untilId || !areRelatedGitEntries(last, entry))) break;
    if (last && !isSameLocalDay(last.createdAt, entry.createdAt)) break;
    run.push(entry);
  }
  return run.length > 1 ? run : undefined;
}

import { compareTexts } from '#src/core/compare-texts.ts';
import type { GitActivity, GitEntry, TimelineEntry, TimelineMessage } from './types.ts';

/**
 * One list of everything that a channel shows, oldest first. The messages keep their order, which knows more than their
 * seconds. An activity that is known twice stands there once.
 */
export function mergeTimelineEntries(
  messages: readonly TimelineMessage[],
  activities: readonly GitActivity[],
  extra: readonly TimelineEntry[] = [],
): TimelineEntry[] {
  const others = [...activities.map(gitActivityEntry), ...extra];
  others.sort((a, b) => a.createdAt - b.createdAt || compareTexts(a.id, b.id));
  let woven = 0;
  const entries = messages.flatMap((message): TimelineEntry[] => {
    const { created_at: createdAt, id } = message;
    const from = woven;
    while ((others[woven]?.createdAt ?? Infinity) < createdAt) woven++;
    return [...others.slice(from, woven), { type: 'chat', id: `chat:${id}`, createdAt, message }];
  });
  const seen = new Set<string>();
  return [...entries, ...others.slice(woven)].filter(({ id }) => !seen.has(id) && seen.add(id));
}

export function gitActivityEntry(activity: GitActivity): GitEntry {
  const { createdAt } = activity;
  switch (activity.type) {
    case 'ticket-opened':
      return { type: 'git-ticket-opened', id: `git:${activity.ticket.id}`, createdAt, activity };
    case 'comment':
      return { type: 'git-comment', id: `git:${activity.comment.id}`, createdAt, activity };
    case 'ci-run':
      return { type: 'git-ci-run', id: `git:${activity.run.id}`, createdAt, activity };
    case 'status-change':
      return { type: 'git-status', id: `git:${activity.status.event.id}`, createdAt, activity };
  }
}

/** The person whose mute hides the entry. */
export function entryAuthor(entry: TimelineEntry): string {
  switch (entry.type) {
    case 'chat':
      return entry.message.pubkey;
    case 'dm-timer':
      return entry.author;
    case 'git-ticket-opened':
      return entry.activity.ticket.author;
    case 'git-comment':
      return entry.activity.comment.author;
    case 'git-status':
      return entry.activity.status.author;
    case 'git-ci-run':
      return entry.activity.run.author;
  }
}

export const isGitEntry = (entry: TimelineEntry): entry is GitEntry =>
  entry.type !== 'chat' && entry.type !== 'dm-timer';

import { compareTexts } from '#src/core/compare-texts.ts';
import type { DrawnEntry, TimelineEntry } from './types.ts';
import type { TimelineMessage } from '../fold/types.ts';

/**
 * Merges everything that a conversation shows into one list, oldest first, without duplicate ids. Messages keep their
 * given order, which is more precise than `created_at`.
 */
export function mergeTimelineEntries(
  messages: readonly TimelineMessage[],
  others: readonly DrawnEntry[],
): TimelineEntry[] {
  const sorted = others.toSorted((a, b) => a.createdAt - b.createdAt || compareTexts(a.id, b.id));
  let woven = 0;
  const entries = messages.flatMap((message): TimelineEntry[] => {
    const { created_at: createdAt, id } = message;
    const from = woven;
    while ((sorted[woven]?.createdAt ?? Infinity) < createdAt) woven++;
    return [...sorted.slice(from, woven), { type: 'chat', id: `chat:${id}`, createdAt, message }];
  });
  const seen = new Set<string>();
  return [...entries, ...sorted.slice(woven)].filter(({ id }) => !seen.has(id) && seen.add(id));
}

/** The person whose muting hides the entry. */
export const entryAuthor = (entry: TimelineEntry): string =>
  entry.type === 'chat' ? entry.message.pubkey : entry.author;

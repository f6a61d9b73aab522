import { entryAuthor } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import type { TimelineEntry } from '../../entries/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export interface EntryFilter {
  /** Authors whose messages are hidden. */
  readonly mutedPubkeys?: ReadonlySet<string> | undefined;
  readonly hiddenIds: ReadonlySet<string>;
  readonly isMutedText?: ((message: TimelineMessage) => boolean) | undefined;
}

/** The entries that the user hasn't muted or hidden; returns the same array if none is left out. */
export function filterEntries(entries: readonly TimelineEntry[], filter: EntryFilter): readonly TimelineEntry[] {
  const { mutedPubkeys, hiddenIds, isMutedText } = filter;
  if (!mutedPubkeys?.size && hiddenIds.size === 0 && !isMutedText) return entries;
  const isShown = (entry: TimelineEntry): boolean => {
    if (mutedPubkeys?.size && mutedPubkeys.has(entryAuthor(entry))) return false;
    return entry.type !== 'chat' || !(hiddenIds.has(entry.message.id) || isMutedText?.(entry.message));
  };
  return entries.every(isShown) ? entries : entries.filter(isShown);
}

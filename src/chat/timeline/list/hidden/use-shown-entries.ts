import { useContext } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { TimelineEntry } from '../../entries/types.ts';
import { useMutedWordFilter } from '../use-muted-word-filter.ts';
import { filterEntries } from '../window/filter-entries.ts';
import { useHiddenMessages } from './use-hidden-messages.tsx';

/** The entries without muted and hidden ones. */
export function useShownEntries(entries: readonly TimelineEntry[]): readonly TimelineEntry[] {
  const { mutedPubkeys, ready } = useContext(MuteListContext);
  const { hiddenIds } = useHiddenMessages();
  const isMutedText = useMutedWordFilter();
  return filterEntries(entries, { mutedPubkeys: ready ? mutedPubkeys : undefined, hiddenIds, isMutedText });
}

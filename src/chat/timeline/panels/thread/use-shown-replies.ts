import { useContext } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useHiddenMessages } from '../../list/hidden/use-hidden-messages.tsx';
import { useMutedWordFilter } from '../../list/use-muted-word-filter.ts';

/** Without what the person has muted or hidden; the same list when that is nothing. */
export function useShownReplies(replies: readonly TimelineMessage[]): readonly TimelineMessage[] {
  const { mutedPubkeys, ready } = useContext(MuteListContext);
  const { hiddenIds } = useHiddenMessages();
  const isMutedText = useMutedWordFilter();
  const isShown = (reply: TimelineMessage) =>
    !(ready && mutedPubkeys.has(reply.pubkey)) && !hiddenIds.has(reply.id) && !isMutedText?.(reply);
  return replies.every(isShown) ? replies : replies.filter(isShown);
}

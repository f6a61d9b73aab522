import { useContext } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useHiddenMessages } from './use-hidden-messages.tsx';
import { useMutedWordFilter } from '../use-muted-word-filter.ts';

/** The messages without muted and hidden ones; returns the same array if none is left out. */
export function useMessagesToShow(messages: readonly TimelineMessage[]): readonly TimelineMessage[] {
  const isShown = useIsShown();
  return messages.every(isShown) ? messages : messages.filter(isShown);
}

/** Tests single messages in the same way. */
export function useIsShown(): (message: TimelineMessage) => boolean {
  const { mutedPubkeys, ready } = useContext(MuteListContext);
  const { hiddenIds } = useHiddenMessages();
  const isMutedText = useMutedWordFilter();
  return (message) =>
    !(ready && mutedPubkeys.has(message.pubkey)) && !hiddenIds.has(message.id) && !isMutedText?.(message);
}

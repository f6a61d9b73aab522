import { useSyncExternalStore } from 'react';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { buildMutedWordMatcher } from '#src/chat/render/text/muted-words.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export type MessagePredicate = (message: TimelineMessage) => boolean;

/** Tells whether somebody else's message holds a word that the person doesn't want to read; nothing without such words. */
export function useMutedWordFilter(): MessagePredicate | undefined {
  const words = useSetting('mutedWords');
  const self = useSyncExternalStore(subscribeActivePubkey, getActivePubkey, () => null);
  return words.length > 0 ? mutedWordFilter(words, self) : undefined;
}

function mutedWordFilter(words: readonly string[], self: string | null): MessagePredicate | undefined {
  const isMuted = buildMutedWordMatcher(words);
  if (!isMuted) return undefined;
  // A list is filtered again with every arrival, and its messages stay the same objects.
  const known = new WeakMap<TimelineMessage, boolean>();
  return (message) => {
    let answer = known.get(message);
    if (answer === undefined) {
      answer = message.pubkey !== self && isMuted(message.content);
      known.set(message, answer);
    }
    return answer;
  };
}

import { useSyncExternalStore } from 'react';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { buildMutedWordMatcher } from '#src/chat/render/text/muted-words.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export type MessagePredicate = (message: TimelineMessage) => boolean;

/**
 * Returns a function that tests whether another person's message contains one of the user's muted words; `undefined` if
 * there are no such words.
 */
export function useMutedWordFilter(): MessagePredicate | undefined {
  const words = useSetting('mutedWords');
  const self = useSyncExternalStore(subscribeActivePubkey, getActivePubkey, () => null);
  const hasWord = words.length > 0 ? wordFinder(words) : undefined;
  return hasWord && ((message) => message.pubkey !== self && hasWord(message));
}

/** Cached per word list, because every reply line needs it as well as the conversation. */
const finders = new WeakMap<readonly string[], MessagePredicate | undefined>();

function wordFinder(words: readonly string[]): MessagePredicate | undefined {
  if (!finders.has(words)) finders.set(words, createFinder(words));
  return finders.get(words);
}

function createFinder(words: readonly string[]): MessagePredicate | undefined {
  const hasWord = buildMutedWordMatcher(words);
  if (!hasWord) return undefined;
  // A list is filtered again with every new message, but its message objects stay the same.
  const known = new WeakMap<TimelineMessage, boolean>();
  return (message) => {
    let answer = known.get(message);
    if (answer === undefined) {
      answer = hasWord(message.content);
      known.set(message, answer);
    }
    return answer;
  };
}

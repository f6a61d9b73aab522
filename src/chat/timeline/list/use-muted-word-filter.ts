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
  const hasWord = words.length > 0 ? wordFinder(words) : undefined;
  return hasWord && ((message) => message.pubkey !== self && hasWord(message));
}

/** By their list: the line above each answer asks as well as the conversation. */
const finders = new WeakMap<readonly string[], MessagePredicate | undefined>();

function wordFinder(words: readonly string[]): MessagePredicate | undefined {
  if (!finders.has(words)) finders.set(words, createFinder(words));
  return finders.get(words);
}

function createFinder(words: readonly string[]): MessagePredicate | undefined {
  const hasWord = buildMutedWordMatcher(words);
  if (!hasWord) return undefined;
  // A list is filtered again with every arrival, and its messages stay the same objects.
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

import type { ReactionIntent, ReactionTally } from '#src/chat/timeline/fold/types.ts';

/** What tapping an emoji does: adds the reaction, or removes the user's own reaction with it. */
export function reactionIntent(
  key: string,
  url: string | undefined,
  tallies: readonly ReactionTally[],
): ReactionIntent {
  const known = tallies.find((tally) => tally.key === key);
  const emojiUrl = url ?? known?.url;
  const mineEventId = known?.mineEventId;
  return { content: key === '👍' ? '+' : key, ...(emojiUrl && { emojiUrl }), ...(mineEventId && { mineEventId }) };
}

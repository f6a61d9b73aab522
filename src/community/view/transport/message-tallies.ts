// Counts the reactions to a message.
import type { ChatReactionGroup } from '#src/community/sync/rows/types.ts';
import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';

/** Most frequent first. Ignores reactions by muted users, except for the user's own. */
export function tallyReactionGroups(
  groups: ReadonlyMap<string, ChatReactionGroup> | undefined,
  viewer: string | undefined,
  muted: ReadonlySet<string>,
): ReactionTally[] {
  const tallies = [...(groups ?? [])].flatMap(([key, { reactors, url, urls }]): ReactionTally[] => {
    const pubkeys = [...reactors.keys()].filter((pubkey) => !muted.has(pubkey));
    if (pubkeys.length === 0) return [];
    const mineEventId = [...reactors].find(([pubkey]) => pubkey === viewer)?.[1];
    return [
      {
        key,
        ...(url && { url }),
        ...(urls && { urls: pubkeys.map((pubkey) => urls.get(pubkey)) }),
        count: pubkeys.length,
        pubkeys,
        mine: mineEventId !== undefined,
        ...(mineEventId && { mineEventId }),
      },
    ];
  });
  return tallies.sort((a, b) => b.count - a.count);
}

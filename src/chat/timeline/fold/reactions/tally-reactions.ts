import type { ReactionTally, TimelineMessage } from '../types.ts';
import { normalizeReactionContent } from './reaction-content.ts';

/** The reaction pills of one message, most frequent first. A person counts once for each emoji. */
export function tallyReactions(
  events: readonly TimelineMessage[],
  me: string | undefined,
  mutedPubkeys: ReadonlySet<string>,
): ReactionTally[] {
  const byKey = new Map<string, Map<string, TimelineMessage>>();
  for (const event of events) {
    if (mutedPubkeys.has(event.pubkey)) continue;
    const key = normalizeReactionContent(event.content);
    const reactions = byKey.get(key) ?? new Map<string, TimelineMessage>();
    byKey.set(key, reactions);
    const known = reactions.get(event.pubkey);
    if (!known || event.created_at > known.created_at) reactions.set(event.pubkey, event);
  }
  const pills = [...byKey].map(([key, reactions]) => tallyOf(key, [...reactions.values()], me));
  return pills.sort((a, b) => b.count - a.count);
}

function tallyOf(key: string, events: readonly TimelineMessage[], me: string | undefined): ReactionTally {
  const url = events.flatMap(({ tags }) => tags.find(([name]) => name === 'emoji')?.[2] || [])[0];
  const mine = me === undefined ? undefined : events.find(({ pubkey }) => pubkey === me);
  return {
    key,
    ...(url && { url }),
    count: events.length,
    pubkeys: events.map(({ pubkey }) => pubkey),
    mine: mine !== undefined,
    ...(mine && { mineEventId: mine.id }),
  };
}

import { REACTION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import { expirationOf, isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { byArrival } from '../protocol/rumor.ts';
import { withoutDeleted } from '../protocol/without-deleted.ts';
import type { Dm17RumorRow } from '../types.ts';

interface FoldedConversation {
  /** Oldest first. */
  readonly messages: readonly Dm17RumorRow[];
  readonly reactionsByTarget: ReadonlyMap<string, readonly Dm17RumorRow[]>;
  readonly timerChanges: readonly Dm17RumorRow[];
  /** When the next row disappears, in unix seconds. */
  readonly nextExpiry?: number;
}

/** A conversation as its participants see it. */
export function foldConversation(rows: Iterable<Dm17RumorRow>, nowSecs: number): FoldedConversation {
  const all = [...new Map(Array.from(rows, (row) => [row.rumorId, row])).values()].toSorted(byArrival);
  const shown = withoutDeleted(all).filter(({ tags }) => !isExpired(tags, nowSecs));
  const reactionsByTarget = new Map<string, Dm17RumorRow[]>();
  for (const row of shown) {
    const target = row.kind === REACTION_KIND ? tagValue(row.tags, 'e') : undefined;
    if (!target) continue;
    const others = reactionsByTarget.get(target);
    if (others) others.push(row);
    else reactionsByTarget.set(target, [row]);
  }
  const expiries = shown.flatMap(({ tags }) => expirationOf(tags) ?? []);
  return {
    messages: shown.filter(({ kind }) => isMessageKind(kind)),
    reactionsByTarget,
    timerChanges: shown.filter(({ kind }) => kind === TIMER_NOTICE_KIND),
    ...(expiries.length > 0 && { nextExpiry: Math.min(...expiries) }),
  };
}

import { REACTION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import { expirationOf, isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { changedMessages } from '../protocol/changed-messages.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { byArrival } from '../protocol/rumor.ts';
import { withoutDeleted } from '../protocol/without-deleted.ts';
import type { Dm17RumorRow } from '../types.ts';

interface FoldedConversation {
  /** Oldest first. */
  readonly messages: readonly Dm17RumorRow[];
  readonly reactionsByTarget: ReadonlyMap<string, readonly Dm17RumorRow[]>;
  readonly timerChanges: readonly Dm17RumorRow[];
  /** When the next row expires, in unix seconds. */
  readonly nextExpiry?: number;
}

/** A conversation as its participants see it. An edited message keeps its position, its reactions and its replies. */
export function foldConversation(rows: Iterable<Dm17RumorRow>, nowSecs: number): FoldedConversation {
  const byId = new Map<string, Dm17RumorRow>(Array.from(rows, (row) => [row.rumorId, row]));
  const changed = changedMessages([...byId.values()]);
  for (const [id, { rumorId }] of changed) {
    const arrivedAt = byId.get(id)?.arrivedAt;
    if (arrivedAt !== undefined) byId.set(rumorId, { ...byId.get(rumorId)!, arrivedAt });
  }
  const all = [...byId.values()].toSorted(byArrival);
  const shown = withoutDeleted(all).filter(({ tags }) => !isExpired(tags, nowSecs));
  const reactionsByTarget = new Map<string, Dm17RumorRow[]>();
  for (const row of shown) {
    const named = row.kind === REACTION_KIND ? tagValue(row.tags, 'e') : undefined;
    if (!named) continue;
    const target = changed.get(named)?.rumorId ?? named;
    const others = reactionsByTarget.get(target);
    if (others) others.push(row);
    else reactionsByTarget.set(target, [row]);
  }
  const expiries = shown.flatMap(({ tags }) => expirationOf(tags) ?? []);
  return {
    messages: shown.filter(({ kind }) => isMessageKind(kind)).map((row) => withCurrentTargets(row, changed)),
    reactionsByTarget,
    timerChanges: shown.filter(({ kind }) => kind === TIMER_NOTICE_KIND),
    ...(expiries.length > 0 && { nextExpiry: Math.min(...expiries) }),
  };
}

/** A reply refers to the version of the message that it answered, so it is pointed at the current one. */
function withCurrentTargets(row: Dm17RumorRow, changed: ReadonlyMap<string, Dm17RumorRow>): Dm17RumorRow {
  const isChanged = ([name, id = '']: readonly string[]) => name === 'e' && changed.has(id);
  if (changed.size === 0 || !row.tags.some(isChanged)) return row;
  const tags = row.tags.map((tag) => (isChanged(tag) ? ['e', changed.get(tag[1]!)!.rumorId, ...tag.slice(2)] : tag));
  return { ...row, tags };
}

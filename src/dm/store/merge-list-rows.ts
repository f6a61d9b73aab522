import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { arrivalTimeOf, isLatest } from '../protocol/rumor.ts';
import { withoutDeleted } from '../protocol/without-deleted.ts';
import type { Dm17ConversationRow, Dm17RumorRow } from '../types.ts';

/** Adds messages to the list, which is sorted by newest conversation. Returns the same array when nothing changes. */
export function mergeDm17ListRows(
  list: readonly Dm17ConversationRow[],
  rows: readonly Dm17RumorRow[],
  pubkey: Pubkey,
): readonly Dm17ConversationRow[] {
  const byKey = new Map(list.map((entry) => [entry.key, entry]));
  let isChanged = false;
  for (const row of withoutDeleted(rows)) {
    if (!isMessageKind(row.kind) || isExpired(row.tags, nowSeconds())) continue;
    const key = joinPeerKey(row.peers);
    const known = byKey.get(key);
    const next = withMessage(known, row, pubkey);
    isChanged ||= next !== known;
    byKey.set(key, next);
  }
  return isChanged ? [...byKey.values()].toSorted(newestFirst) : list;
}

export const newestFirst = (a: Dm17ConversationRow, b: Dm17ConversationRow): number =>
  arrivalTimeOf(b.latest) - arrivalTimeOf(a.latest);

function withMessage(known: Dm17ConversationRow | undefined, row: Dm17RumorRow, pubkey: Pubkey): Dm17ConversationRow {
  const mineAt = Math.max(known?.mineAt ?? 0, row.author === pubkey ? row.createdAt : 0) || undefined;
  const isNewer = !known || isLatest(row, known.latest);
  if (known && !isNewer && mineAt === known.mineAt) return known;
  const { latest, peers } = isNewer ? { latest: row, peers: row.peers } : known;
  return { key: joinPeerKey(peers), peers, latest, mine: mineAt !== undefined, ...(mineAt && { mineAt }) };
}

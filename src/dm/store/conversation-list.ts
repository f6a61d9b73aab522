// The list of conversations. A single read returns the newest message of each, however many there are.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { DM17_MESSAGE_KINDS, isMessageKind } from '../protocol/kinds.ts';
import { arrivalTimeOf, dm17RowOf, isLatest, placeInSecond } from '../protocol/rumor.ts';
import type { Dm17ConversationRow, Dm17RumorRow, DmConversationKey } from '../types.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { attachStoredArrivalTimes, loadArrivalTimes } from './arrival-times.ts';
import { fetchDm17RowsByIds } from './conversation-rows.ts';
import { deletedRumorIds, dm17Store, queryConversation, TERMS } from './dm-store.ts';
import { mergeDm17ListRows, newestFirst } from './merge-list-rows.ts';
import { throttledExpiryPurge } from './purge-rows.ts';
import { readWithArrivals } from './store-rows.ts';

/** The page size when searching for an older message because a conversation's newest one is gone. */
const OLDER_PAGE = 50;
const MAX_OLDER_PAGES = 4;

interface ListOptions extends QueryOptions {
  /** All conversations if undefined. */
  readonly limit?: number;
}

/** The account's conversations, newest first. Includes messages that are written during the read. */
export async function loadDmRows(pubkey: Pubkey, options: ListOptions = {}): Promise<readonly Dm17ConversationRow[]> {
  const { result, written } = await readWithArrivals(pubkey, () => readList(pubkey, options));
  return mergeDm17ListRows(result, written, pubkey);
}

/** The conversations in which the account has written. Strangers can't make this read longer. */
export async function loadAnsweredConversations(pubkey: Pubkey): Promise<DmConversationKey[]> {
  const own = await dm17Store(pubkey).query([{ search: `distinct:${TERMS.mine}` }]);
  return own.flatMap((rumor) => {
    const row = dm17RowOf(rumor, pubkey);
    return row ? joinPeerKey(row.peers) : [];
  });
}

async function readList(pubkey: Pubkey, { limit, signal }: ListOptions): Promise<Dm17ConversationRow[]> {
  const newestOf = (term: string): NostrFilter => ({
    search: `distinct:${term}`,
    ...(limit !== undefined && { limit }),
  });
  const found = await dm17Store(pubkey).query([newestOf(TERMS.messages), newestOf(TERMS.mine)], { signal });
  const latest = new Map<DmConversationKey, Dm17RumorRow>();
  const mineAt = new Map<DmConversationKey, number>();
  for (const rumor of found) {
    const row = dm17RowOf(rumor, pubkey);
    if (!row || !isMessageKind(row.kind)) continue;
    const key = joinPeerKey(row.peers);
    // `found` is newest first.
    if (!latest.has(key)) latest.set(key, row);
    if (row.author === pubkey && !mineAt.has(key)) mineAt.set(key, row.createdAt);
  }
  const newest = [...latest.values()];
  const deleted = await deletedRumorIds(pubkey, newest, { signal });
  const isGone = (row: Dm17RumorRow) => deleted.has(row.rumorId) || isExpired(row.tags, nowSeconds());
  // There may be more expired messages before this one than `newestLive` can skip.
  if (newest.some(({ tags }) => isExpired(tags, nowSeconds()))) throttledExpiryPurge(pubkey);
  const live = await Promise.all(newest.map(async (row) => (isGone(row) ? newestLive(pubkey, row, signal) : row)));
  const arrived = await attachStoredArrivalTimes(
    pubkey,
    live.flatMap((row) => row ?? []),
  );
  const current = await withLateMessages(pubkey, arrived, signal);
  return current
    .map((row): Dm17ConversationRow => {
      const key = joinPeerKey(row.peers);
      const writtenAt = mineAt.get(key);
      const mine = writtenAt !== undefined;
      return { key, peers: row.peers, latest: row, mine, ...(mine && { mineAt: writtenAt }) };
    })
    .toSorted(newestFirst);
}

/** The newest message that is neither deleted nor expired, starting at the date of `gone`. */
async function newestLive(
  pubkey: Pubkey,
  gone: Dm17RumorRow,
  signal: AbortSignal | undefined,
): Promise<Dm17RumorRow | undefined> {
  let until = gone.createdAt;
  for (let page = 0; page < MAX_OLDER_PAGES; page++) {
    const filter = { kinds: DM17_MESSAGE_KINDS, until, limit: OLDER_PAGE };
    const rows = await queryConversation(pubkey, gone.peers, [filter], { signal });
    const deleted = await deletedRumorIds(pubkey, rows, { signal });
    const live = rows.find(({ rumorId }) => !deleted.has(rumorId));
    const oldest = rows.at(-1)?.createdAt;
    if (live || oldest === undefined || oldest >= until) return live;
    until = oldest;
  }
  return undefined;
}

/**
 * Replaces the newest message by date with the one that arrived last, which may have an earlier date. A message that is
 * dated ahead can also hide newer ones.
 */
async function withLateMessages(
  pubkey: Pubkey,
  newest: readonly Dm17RumorRow[],
  signal: AbortSignal | undefined,
): Promise<readonly Dm17RumorRow[]> {
  const arrivals = await loadArrivalTimes(pubkey);
  // The store doesn't know the order within a second.
  const hidesOthers = (row: Dm17RumorRow) => arrivalTimeOf(row) < row.createdAt || placeInSecond(row) !== undefined;
  if (arrivals.size === 0 && !newest.some(hidesOthers)) return newest;
  const byConversation = new Map<string, { readonly id: EventId; readonly at: number }[]>();
  for (const [id, { at, conv }] of arrivals) {
    const entries = byConversation.get(conv);
    if (entries) entries.push({ id, at });
    else byConversation.set(conv, [{ id, at }]);
  }
  return Promise.all(
    newest.map(async (row) => {
      const since = arrivalTimeOf(row);
      const late = (byConversation.get(joinPeerKey(row.peers)) ?? []).filter(({ at }) => at >= since);
      const filter = { kinds: DM17_MESSAGE_KINDS, since };
      const hidden = hidesOthers(row) ? await queryConversation(pubkey, row.peers, [filter], { signal }) : [];
      const ids = [...late.map(({ id }) => id), ...hidden.map(({ rumorId }) => rumorId)];
      const others = ids.filter((id) => id !== row.rumorId);
      const rows = await fetchDm17RowsByIds(pubkey, row.peers, others, { signal });
      return rows.reduce((best, other) => (isLatest(other, best) ? other : best), row);
    }),
  );
}

import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { DM17_MESSAGE_KINDS } from '../protocol/kinds.ts';
import { isLatest } from '../protocol/rumor.ts';
import { attachStoredArrivalTimes } from '../store/arrival-times.ts';
import { deletedRumorIds, queryConversation } from '../store/dm-store.ts';
import { newestFirst } from '../store/merge-list-rows.ts';
import type { Dm17ConversationRow, Dm17RumorRow } from '../types.ts';

type List = readonly Dm17ConversationRow[];

/** The latest of these is chosen by arrival, which can differ from the order of their dates. */
const NEWEST = 50;

export const isBlockedConversation = ({ peers }: Dm17ConversationRow, muted: ReadonlySet<string>): boolean =>
  peers.every((peer) => muted.has(peer));

/** Each conversation with its newest message that isn't from a blocked user. Conversations without one are left out. */
export async function withoutBlocked(
  self: Pubkey,
  list: List,
  muted: ReadonlySet<string>,
  options: QueryOptions,
): Promise<List> {
  const isShown = ({ latest }: Dm17ConversationRow) => !muted.has(latest.author);
  if (list.every(isShown)) return list;
  const open = list.filter((row) => !isBlockedConversation(row, muted));
  const rows = await Promise.all(
    open.map(async (row) => (isShown(row) ? row : withNewestOfOthers(self, row, muted, options))),
  );
  return rows.flatMap((row) => row ?? []).toSorted(newestFirst);
}

async function withNewestOfOthers(
  self: Pubkey,
  row: Dm17ConversationRow,
  muted: ReadonlySet<string>,
  options: QueryOptions,
): Promise<Dm17ConversationRow | undefined> {
  const authors = [self, ...row.peers].filter((author) => !muted.has(author));
  const filter = { kinds: DM17_MESSAGE_KINDS, authors, limit: NEWEST };
  const rows = await queryConversation(self, row.peers, [filter], options);
  const deleted = await deletedRumorIds(self, rows, options);
  const live = rows.filter(({ rumorId }) => !deleted.has(rumorId));
  const arrived = await attachStoredArrivalTimes(self, live);
  const latest = arrived.reduce<Dm17RumorRow | undefined>((a, b) => (a && !isLatest(b, a) ? a : b), undefined);
  return latest && { ...row, latest };
}

// Reads one conversation from the device.
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { DELETION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import { disappearTimerOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { changedMessages } from '../protocol/changed-messages.ts';
import { APP_UPDATE_KIND, DM17_MESSAGE_KINDS, DM17_ROW_KINDS } from '../protocol/kinds.ts';
import { withoutDeleted } from '../protocol/without-deleted.ts';
import type { Dm17RumorRow } from '../types.ts';
import { attachStoredArrivalTimes, loadArrivalTimes } from './arrival-times.ts';
import { deletedRumorIds, dm17Store, liveRows, queryConversation } from './dm-store.ts';

type Peers = readonly string[];

const MAX_APP_UPDATES = 1_000;

/** A period in unix seconds, both ends included. With a limit, only its newest rows. */
interface Span extends QueryOptions {
  readonly since?: number;
  readonly until?: number;
  readonly limit?: number;
}

/** Rows, newest first. Without `until`, also includes messages that arrived in the period but are dated before it. */
export async function queryDm17Conversation(
  pubkey: Pubkey,
  peers: Peers,
  { signal, ...span }: Span,
): Promise<Dm17RumorRow[]> {
  const rows = await queryConversation(pubkey, peers, [{ kinds: DM17_ROW_KINDS, ...span }], { signal });
  const isCut = span.limit !== undefined && rows.length >= span.limit;
  const from = isCut ? rows.at(-1)?.createdAt : span.since;
  const late = from === undefined || span.until !== undefined ? [] : await lateIds(pubkey, peers, from);
  if (late.length === 0) return attachStoredArrivalTimes(pubkey, rows);
  const known = new Set(rows.map(({ rumorId }) => rumorId));
  const found = await queryConversation(pubkey, peers, [{ kinds: DM17_ROW_KINDS, ids: late }], { signal });
  return attachStoredArrivalTimes(pubkey, [...rows, ...found.filter(({ rumorId }) => !known.has(rumorId))]);
}

/** Messages that arrived since `secs` but are dated earlier. */
async function lateIds(pubkey: Pubkey, peers: Peers, secs: number): Promise<EventId[]> {
  const key = joinPeerKey(peers);
  const arrivals = await loadArrivalTimes(pubkey);
  return [...arrivals].flatMap(([id, { at, conv, sent }]) => (conv === key && at >= secs && sent < secs ? [id] : []));
}

/** Messages of the conversation with these ids, without expired and deleted ones. */
export async function fetchDm17RowsByIds(
  pubkey: Pubkey,
  peers: Peers,
  ids: readonly string[],
  options: QueryOptions = {},
): Promise<Dm17RumorRow[]> {
  const wanted = [...new Set(ids)].filter(Boolean);
  if (wanted.length === 0) return [];
  const rows = await queryConversation(pubkey, peers, [{ kinds: DM17_MESSAGE_KINDS, ids: wanted }], options);
  const deleted = await deletedRumorIds(pubkey, rows, options);
  const live = rows.filter(({ rumorId }) => !deleted.has(rumorId));
  return attachStoredArrivalTimes(pubkey, live);
}

/** Finds a message in any conversation. Returns its current version if it was edited. */
export async function findDm17Message(
  pubkey: Pubkey,
  id: string,
  options: QueryOptions = {},
): Promise<Dm17RumorRow | undefined> {
  const [row] = liveRows(await dm17Store(pubkey).query([{ kinds: DM17_MESSAGE_KINDS, ids: [id] }], options), pubkey);
  return row && (await findDm17Messages(pubkey, row.peers, [id], options)).get(id);
}

/** Maps ids to messages, in their current version if they were edited. Ids of deleted messages are left out. */
export async function findDm17Messages(
  pubkey: Pubkey,
  peers: Peers,
  ids: readonly string[],
  options: QueryOptions = {},
): Promise<ReadonlyMap<string, Dm17RumorRow>> {
  const read = (...filters: readonly NostrFilter[]) =>
    filters.length > 0 ? queryConversation(pubkey, peers, filters, options) : [];
  const wanted = [...new Set(ids)].filter(Boolean);
  const named = wanted.length > 0 ? await read({ kinds: DM17_MESSAGE_KINDS, ids: wanted }) : [];
  // An edit has the same date as the original.
  const messages = await read(
    ...named.map(({ author, createdAt: at }) => ({
      kinds: DM17_MESSAGE_KINDS,
      authors: [author],
      since: at,
      until: at,
    })),
  );
  const messageIds = messages.map(({ rumorId }) => rumorId);
  const deletions = messageIds.length > 0 ? await read({ kinds: [DELETION_KIND], '#e': messageIds }) : [];
  const rows = [...messages, ...deletions];
  const changed = changedMessages(rows);
  const live = await attachStoredArrivalTimes(pubkey, withoutDeleted(rows));
  const byId = new Map<string, Dm17RumorRow>(live.map((row) => [row.rumorId, row]));
  return new Map(
    wanted.flatMap((id) => {
      const row = byId.get(changed.get(id)?.rumorId ?? id);
      return row ? [[id, row]] : [];
    }),
  );
}

/** The lifetime of messages in seconds; undefined if nobody has set one. */
export async function readDm17Timer(
  pubkey: Pubkey,
  peers: Peers,
  options: QueryOptions = {},
): Promise<number | undefined> {
  const [newest] = await queryConversation(pubkey, peers, [{ kinds: [TIMER_NOTICE_KIND], limit: 1 }], options);
  return newest && disappearTimerOf(newest);
}

/** The state updates of a mini-app, oldest first. */
export async function queryDm17AppUpdates(
  pubkey: Pubkey,
  peers: Peers,
  instanceTopic: string,
  options: QueryOptions = {},
): Promise<Dm17RumorRow[]> {
  if (!instanceTopic) return [];
  const filter = { kinds: [APP_UPDATE_KIND], '#i': [instanceTopic], limit: MAX_APP_UPDATES };
  const rows = await queryConversation(pubkey, peers, [filter], options);
  return rows.toSorted((a, b) => a.createdAt - b.createdAt || (a.rumorId < b.rumorId ? -1 : 1));
}

import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { conversationTermValue, joinPeerKey } from '../conversation-key.ts';
import { DM17_MESSAGE_KINDS } from '../protocol/kinds.ts';
import { loadArrivalTimes } from '../store/arrival-times.ts';
import { fetchDm17RowsByIds } from '../store/conversation-rows.ts';
import { dm17Store, TERMS } from '../store/dm-store.ts';

/** The number of messages by others that have arrived since the conversation was read. */
export async function countDm17Unread(
  pubkey: Pubkey,
  peers: readonly string[],
  lastReadSecs: number,
  options: QueryOptions = {},
): Promise<number> {
  const authors = peers.filter((peer) => peer !== pubkey);
  if (authors.length === 0) return 0;
  const search = `${TERMS.all}:${conversationTermValue(peers)}`;
  const since = Math.floor(lastReadSecs) + 1;
  const { count } = await dm17Store(pubkey).count([{ kinds: DM17_MESSAGE_KINDS, authors, since, search }], options);
  const key = joinPeerKey(peers);
  // The count above uses the messages' dates. It is corrected for messages that arrived on the other side of the read
  // position.
  const misdated = [...(await loadArrivalTimes(pubkey))].filter(
    ([, { at, conv, in: isIncoming, sent }]) => isIncoming && conv === key && at > lastReadSecs !== sent > lastReadSecs,
  );
  const ids = misdated.map(([id]) => id);
  const stored = new Set((await fetchDm17RowsByIds(pubkey, peers, ids, options)).map(({ rumorId }) => rumorId));
  const change = misdated.reduce((sum, [id, { at }]) => sum + (stored.has(id) ? (at > lastReadSecs ? 1 : -1) : 0), 0);
  return Math.max(0, count + change);
}

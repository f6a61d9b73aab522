// Reads old-style messages (NIP-04) from the device's store, which the live subscription also fills.
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { type Pubkey, parsePubkey } from '#src/core/contracts/ids.ts';
import type { EventStore, QueryOptions } from '#src/core/contracts/store.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isFarAhead, MAX_AHEAD_SECS } from '../protocol/rumor.ts';
import type { Nip04ConversationSummary } from './types.ts';

export const LEGACY_MESSAGE_KIND = 4;
const MAX_FAR_AHEAD = 100;

/** The requested part of the stored messages. */
export interface StoredMessages {
  /** Newest first. */
  readonly events: readonly Rumor[];
  /** The maximal number of messages per direction, not counting those dated far ahead. */
  readonly limit: number;
  readonly isWhole: boolean;
}

/** The other participant of a message. */
export const dmPeerOf = (event: Pick<Rumor, 'pubkey' | 'tags'>, self: string): Pubkey | undefined =>
  parsePubkey((event.pubkey === self ? tagValue(event.tags, 'p') : event.pubkey) ?? '');

/** One filter per direction. Without `to`, matches everything that the account has written. */
export function legacyFilters(self: Pubkey, from: readonly string[], to?: Pubkey): NostrFilter[] {
  const kinds = [LEGACY_MESSAGE_KIND];
  const written = { kinds, authors: [self], ...(to && { '#p': [to] }) };
  return from.length > 0 ? [written, { kinds, authors: from, '#p': [self] }] : [written];
}

export async function readStoredMessages(
  store: EventStore,
  filters: readonly NostrFilter[],
  limit: number,
  options: QueryOptions,
): Promise<StoredMessages> {
  const until = nowSeconds() + MAX_AHEAD_SECS;
  const read = (bounds: NostrFilter) =>
    Promise.all(filters.map((filter) => store.query([{ ...filter, ...bounds }], options)));
  const [found, farAhead] = await Promise.all([
    read({ until, limit }),
    read({ since: until + 1, limit: MAX_FAR_AHEAD }),
  ]);
  const events = new Map([...found, ...farAhead].flat().map((event) => [event.id, event]));
  return {
    events: [...events.values()].toSorted(newerFirst),
    limit,
    isWhole: found.every(({ length }) => length < limit),
  };
}

/** Newest conversation first. Conversations whose messages are all dated far ahead come last, as if from 1970. */
export function legacyConversations(
  events: readonly Rumor[],
  self: string,
  muted: ReadonlySet<string>,
): Nip04ConversationSummary[] {
  const byPeer = new Map<Pubkey, Nip04ConversationSummary>();
  const dated = events.map((event) => (isFarAhead(event.created_at) ? { ...event, created_at: 0 } : event));
  for (const event of dated.toSorted(newerFirst)) {
    const peer = dmPeerOf(event, self);
    if (!peer || muted.has(peer)) continue;
    const known = byPeer.get(peer);
    const mine = known?.mine || event.pubkey === self;
    if (!known || mine !== known.mine) byPeer.set(peer, { peer, latest: known?.latest ?? event, mine });
  }
  return [...byPeer.values()];
}

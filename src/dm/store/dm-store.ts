// The decrypted private messages of an account, in a separate tenant of the device database. Each message is stored
// once, however many wraps contained it.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions, RumorStore } from '#src/core/contracts/store.ts';
import { DM_TENANT_PREFIX, dmStoreTenant } from '#src/core/names/databases.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { conversationTermValue, joinPeerKey } from '../conversation-key.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { dm17PeersOf, dm17RowOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';

/** Search terms for all rows of a conversation, its messages, and those written by the account. */
export const TERMS = { all: 'conv', messages: 'convmsg', mine: 'convmine' } as const;
/** Increase it when the terms change. */
const TERMS_GENERATION = 3;

export const dm17Store = (pubkey: Pubkey): RumorStore =>
  getLocalDb().tenant(dmStoreTenant(pubkey), { terms: dm17StoreTerms, termsGeneration: TERMS_GENERATION });

function dm17StoreTerms(rumor: Rumor, tenantId: string): readonly string[] {
  const self = tenantId.slice(DM_TENANT_PREFIX.length);
  const peers = dm17PeersOf(rumor, self);
  if (!peers) return [];
  const isMessage = isMessageKind(rumor.kind);
  const names = [TERMS.all, isMessage && TERMS.messages, isMessage && rumor.pubkey === self && TERMS.mine];
  return names.flatMap((name) => (name ? [`${name}:${conversationTermValue(peers)}`] : []));
}

/** The rows of one conversation that haven't expired, newest first. */
export async function queryConversation(
  pubkey: Pubkey,
  peers: readonly string[],
  filters: readonly NostrFilter[],
  options?: QueryOptions,
): Promise<Dm17RumorRow[]> {
  const search = `${TERMS.all}:${conversationTermValue(peers)}`;
  const found = await dm17Store(pubkey).query(
    filters.map((filter) => ({ ...filter, search })),
    options,
  );
  return liveRows(found, pubkey).filter((row) => joinPeerKey(row.peers) === joinPeerKey(peers));
}

export const liveRows = (rumors: readonly Rumor[], self: Pubkey): Dm17RumorRow[] =>
  rumors.flatMap((rumor) => (isExpired(rumor.tags, nowSeconds()) ? [] : (dm17RowOf(rumor, self) ?? [])));

/** The ids of those rows that their authors have deleted. */
export async function deletedRumorIds(
  pubkey: Pubkey,
  rows: readonly Pick<Dm17RumorRow, 'author' | 'rumorId'>[],
  options?: QueryOptions,
): Promise<ReadonlySet<EventId>> {
  if (rows.length === 0) return new Set();
  const authorOf = new Map(rows.map(({ author, rumorId }) => [rumorId as string, author]));
  const deletions = await dm17Store(pubkey).query([{ kinds: [DELETION_KIND], '#e': [...authorOf.keys()] }], options);
  const deleted = deletions.flatMap(({ pubkey: author, tags }) =>
    tags.flatMap(([name, id = '']) => (name === 'e' && authorOf.get(id) === author ? [id as EventId] : [])),
  );
  return new Set(deleted);
}

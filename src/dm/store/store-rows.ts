import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { redactEvent } from '#src/core/blocklist/redact-event.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DM_SCOPE, dmThreadScope } from '#src/core/names/wire-scopes.ts';
import { Listeners } from '#src/core/listeners.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { dm17RowOf, dm17RumorOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';
import { persistArrivalTimes } from './arrival-times.ts';
import { dm17Store } from './dm-store.ts';

/** The tags that are kept when a blocked user's message is emptied. */
const KEPT_TAGS: ReadonlySet<string> = new Set(['p', 'e', 'ms']);

/** Rows that are being written, so that reads may not return them yet. */
const writing = new Map<EventId, { readonly pubkey: Pubkey; readonly row: Dm17RumorRow }>();
const arrivals = new Listeners<[pubkey: Pubkey, rows: readonly Dm17RumorRow[]]>();

/**
 * Notifies about new rows immediately, then stores them and announces the changed scopes. Resolves to whether all rows
 * were stored; never rejects. Rows that weren't stored must be fetched again.
 */
export async function storeDm17Rows(pubkey: Pubkey, rows: readonly Dm17RumorRow[]): Promise<boolean> {
  const kept = rows.filter(({ tags }) => !isExpired(tags, nowSeconds())).flatMap(withoutBlocked);
  if (kept.length === 0) return true;
  const shown = kept.filter(({ rumorId }) => !isRemovedMessage(rumorId));
  for (const row of shown) writing.set(row.rumorId, { pubkey, row });
  arrivals.notify(pubkey, shown);
  const store = dm17Store(pubkey);
  const outcomes = await Promise.allSettled([
    persistArrivalTimes(pubkey, kept),
    ...kept.map((row) => store.event(dm17RumorOf(row))),
  ]);
  for (const { rumorId } of shown) writing.delete(rumorId);
  announceDmRows(kept);
  return outcomes.every(({ status }) => status === 'fulfilled');
}

/** Like `storeDm17Rows`, for events written by the account. */
export const storeOwnRumors = (pubkey: Pubkey, rumors: readonly Rumor[]): Promise<boolean> =>
  storeDm17Rows(
    pubkey,
    rumors.flatMap((rumor) => dm17RowOf(rumor, pubkey) ?? []),
  );

export function announceDmRows(rows: readonly Dm17RumorRow[]): void {
  if (rows.length > 0) announceWireScopes([DM_SCOPE, ...rows.map(({ peers }) => dmThreadScope(joinPeerKey(peers)))]);
}

/** Notifies about new rows before they are stored. */
export const subscribeOptimisticDmRows = (pubkey: Pubkey, listener: (rows: readonly Dm17RumorRow[]) => void): Release =>
  arrivals.subscribe((owner, rows) => owner === pubkey && listener(rows));

/** Reads from the store. `written` contains the rows written meanwhile, which `result` may lack. */
export async function readWithArrivals<Result>(
  pubkey: Pubkey,
  read: () => Promise<Result>,
): Promise<{ readonly result: Result; readonly written: readonly Dm17RumorRow[] }> {
  const written = [...writing.values()].flatMap((entry) => (entry.pubkey === pubkey ? [entry.row] : []));
  const release = subscribeOptimisticDmRows(pubkey, (rows) => written.push(...rows));
  try {
    return { result: await read(), written };
  } finally {
    release();
  }
}

function withoutBlocked(row: Dm17RumorRow): Dm17RumorRow[] {
  if (!isUserBlocked(row.author)) return [row];
  const stub = stubOf(dm17RumorOf(row));
  return stub ? [{ ...row, content: stub.content, tags: stub.tags }] : [];
}

/** Undefined for events that aren't messages, such as reactions. */
export const stubOf = (rumor: Rumor): Rumor | undefined =>
  isMessageKind(rumor.kind) ? redactEvent(rumor, KEPT_TAGS) : undefined;

export const saysSomething = ({ content, tags }: Rumor): boolean =>
  content !== '' || tags.some(([name = '']) => !KEPT_TAGS.has(name));

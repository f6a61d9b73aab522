// Removes expired messages and the content of blocked users from the store.
import { isClockMeasured, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { DM17_KINDS } from '../protocol/kinds.ts';
import { dm17RowOf } from '../protocol/rumor.ts';
import { dm17Store } from './dm-store.ts';
import { announceDmRows, saysSomething, stubOf } from './store-rows.ts';

const PAGE = 1_000;
const MAX_PAGES = 20;
const PURGE_INTERVAL_MS = 60_000;

let purgedMs = -Infinity;

/** Removes expired messages, at most once a minute. */
export function throttledExpiryPurge(pubkey: Pubkey): void {
  if (steadyMs() - purgedMs < PURGE_INTERVAL_MS) return;
  purgedMs = steadyMs();
  purgeExpiredDmRows(pubkey).catch(() => {}); // Expired rows are never displayed, and the next purge removes them.
}

/** Resolves to the number of removed rows. */
export async function purgeExpiredDmRows(pubkey: Pubkey, options: QueryOptions = {}): Promise<number> {
  await relayTimeSettled();
  // With a wrong clock, they may not have expired yet, and they aren't fetched again.
  if (!isClockMeasured()) return 0;
  const store = dm17Store(pubkey);
  const seen = new Set<string>();
  const expired: Rumor[] = [];
  let until = Infinity;
  for (let page = 0; page < MAX_PAGES; page++) {
    const span = Number.isFinite(until) ? { until } : {};
    const rumors = await store.query([{ kinds: DM17_KINDS, ...span, limit: PAGE }], options);
    expired.push(...rumors.filter(({ id, tags }) => !seen.has(id) && isExpired(tags, nowSeconds())));
    for (const { id } of rumors) seen.add(id);
    const oldest = rumors.at(-1)?.created_at ?? until;
    if (rumors.length < PAGE || oldest >= until) break;
    until = oldest;
  }
  if (expired.length === 0) return 0;
  await removeRumors(pubkey, expired);
  return expired.length;
}

export async function removeRumors(pubkey: Pubkey, rumors: readonly Rumor[]): Promise<void> {
  await dm17Store(pubkey).remove([{ ids: rumors.map(({ id }) => id) }]);
  announceDmRows(rumors.flatMap((rumor) => dm17RowOf(rumor, pubkey) ?? []));
}

/**
 * Removes everything that an author has written from an account's conversations. Messages are replaced by empty ones,
 * so that replies to them still work.
 */
export async function purgeBlockedAuthorRows(pubkey: Pubkey, author: Pubkey): Promise<Rumor[]> {
  const store = dm17Store(pubkey);
  const removed = (await store.query([{ authors: [author] }])).filter(saysSomething);
  if (removed.length === 0) return [];
  await store.remove([{ ids: removed.map(({ id }) => id) }]);
  await Promise.all(removed.flatMap((rumor) => stubOf(rumor) ?? []).map((stub) => store.event(stub)));
  announceDmRows(removed.flatMap((rumor) => dm17RowOf(rumor, pubkey) ?? []));
  return removed;
}

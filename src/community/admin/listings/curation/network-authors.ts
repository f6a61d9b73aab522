/*
 * Ranks the people followed by a user's contacts and keeps the ranking in the local store.
 * buildNetworkAuthors reads the contacts' follow lists, passes them to rankSecondDegree and stores
 * the outcome without waiting for the write. parseNetworkAuthors turns the stored value back into
 * a list, or rejects it if its shape is wrong.
 */
import { deviceMs } from '#src/core/clock.ts';
import { compareTexts } from '#src/core/compare-texts.ts';
import { discoverNetworkKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { DiscoverPool } from '../fan-out-query.ts';
import type { KvSeed } from '../use-kv-seed.ts';
import { readFollowLists } from './curated-authors.ts';

const NETWORK_AUTHOR_CAP = 2_000;
const KEY_LENGTH = 64;

/** Users followed by the most contacts, excluding the contacts and the user. */
export function rankSecondDegree(
  self: string,
  follows: readonly string[],
  lists: ReadonlyMap<string, readonly string[]>,
): string[] {
  const known = new Set([self, ...follows]);
  const counts = new Map<string, number>();
  for (const [follower, followed] of lists) {
    if (follower === self) continue;
    // The set makes each contact count once per person, even if their list repeats a key.
    for (const pubkey of new Set(followed)) {
      if (!known.has(pubkey)) counts.set(pubkey, (counts.get(pubkey) ?? 0) + 1);
    }
  }
  // Ties are ordered by key, so equal input always gives the same order and the same cut. With
  // counts a=3, b=3, c=5 the order is c, a, b.
  return [...counts]
    .toSorted(([a, ofA], [b, ofB]) => ofB - ofA || compareTexts(a, b))
    .slice(0, NETWORK_AUTHOR_CAP)
    .map(([pubkey]) => pubkey);
}

export async function buildNetworkAuthors(
  pool: DiscoverPool,
  relays: readonly string[],
  self: string,
  follows: readonly string[],
  signal: AbortSignal,
): Promise<readonly string[]> {
  const lists = await readFollowLists(pool, relays, follows, { signal, timeoutMs: 20_000, graceMs: 8_000 });
  signal.throwIfAborted();
  // Throwing here keeps an empty read from replacing the stored ranking.
  if (lists.size === 0) throw new Error('No follow lists found');
  const authors = rankSecondDegree(self, follows, lists);
  getLocalDb()
    .kv.set(discoverNetworkKey(self), { updatedAt: deviceMs(), authors: authors.join('') })
    .catch(() => {}); // Only a cache.
  return authors;
}

/** The public keys are stored as one string. */
export function parseNetworkAuthors(stored: unknown): KvSeed<readonly string[]> | undefined {
  const { authors, updatedAt } = (stored ?? {}) as { readonly authors?: unknown; readonly updatedAt?: unknown };
  if (typeof updatedAt !== 'number' || typeof authors !== 'string') return undefined;
  // Only whole keys pass: 130 characters leave a remainder of 2 and are rejected.
  if (authors.length % KEY_LENGTH > 0 || !/^[0-9a-f]*$/.test(authors)) return undefined;
  return { data: authors.match(/.{64}/g) ?? [], updatedAtMs: updatedAt };
}

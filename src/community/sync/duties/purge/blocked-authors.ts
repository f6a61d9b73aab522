// Removes data of users blocked by the operator, and media of users muted by the account.
import { useQueryClient, type QueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import {
  blocklistRevision,
  blockedUsersSeen,
  isUserBlocked,
  onBlockedUserSeen,
  onBlocklistChange,
} from '#src/core/blocklist/blocklist.ts';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { evictedMediaKey, PROFILE_FRESH_PREFIX, PURGED_AUTHORS_KEY } from '#src/core/names/kv-prefixes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { evictMediaOf, purgeBlockedAuthor } from '../../store/local/purge-author.ts';

/** Purges the data of each known blocked user, once per start. */
export function watchBlockedAuthors(viewer: Pubkey, queryClient: QueryClient): Release {
  const purged = new Set<string>();
  let isStopped = false;
  const purge = (author: Pubkey) => {
    if (isStopped || purged.has(author)) return;
    purged.add(author);
    purgeBlockedAuthor(author, { viewer, queryClient }).catch(() => purged.delete(author));
  };
  const check = async () => {
    if (blocklistRevision() === 0) return; // Until the list is loaded, no one counts as unblocked.
    const { kv } = getLocalDb();
    const entries = await kv.list({ prefix: PROFILE_FRESH_PREFIX }).catch(() => []);
    const before = await readPubkeys(PURGED_AUTHORS_KEY);
    // `isUserBlocked` remembers the users it was called with.
    for (const { key } of entries) isUserBlocked(key.slice(PROFILE_FRESH_PREFIX.length));
    for (const pubkey of before) isUserBlocked(pubkey);
    const blocked = blockedUsersSeen();
    for (const author of blocked) purge(author);
    if (blocked.toSorted().join() !== before.toSorted().join()) await kv.set(PURGED_AUTHORS_KEY, blocked);
  };
  const checkSafely = () => void check().catch(() => {}); // The next change of the list checks again.
  const releases = [onBlockedUserSeen(purge), onBlocklistChange(checkSafely)];
  checkSafely();
  return () => {
    isStopped = true;
    for (const release of releases) release();
  };
}

/** Evicts each muted user's media once, until they are unmuted. */
export async function evictMutedMedia(viewer: Pubkey, muted: ReadonlySet<string>, signal: AbortSignal): Promise<void> {
  const key = evictedMediaKey(viewer);
  const before = await readPubkeys(key);
  const done = new Set(before.filter((pubkey) => muted.has(pubkey)));
  for (const pubkey of muted) {
    if (signal.aborted) break;
    if (done.has(pubkey)) continue;
    await evictMediaOf(pubkey);
    done.add(pubkey);
  }
  if ([...done].join() !== before.join()) await getLocalDb().kv.set(key, [...done]);
}

export function BlockedAuthors(): null {
  const queryClient = useQueryClient();
  const pubkey = useCurrentUser().user?.pubkey;
  const { mutedPubkeys, ready } = useContext(MuteListContext);
  useEffect(() => (pubkey ? watchBlockedAuthors(pubkey, queryClient) : undefined), [pubkey, queryClient]);
  useEffect(() => {
    if (!pubkey || !ready) return undefined;
    const left = new AbortController();
    evictMutedMedia(pubkey, mutedPubkeys, left.signal).catch(() => {}); // The next visit tries again.
    return () => left.abort();
  }, [mutedPubkeys, pubkey, ready]);
  return null;
}

async function readPubkeys(key: string): Promise<string[]> {
  const stored = await getLocalDb()
    .kv.get(key)
    .catch(() => undefined);
  return Array.isArray(stored) ? stored.filter((value) => typeof value === 'string' && isHex64(value)) : [];
}

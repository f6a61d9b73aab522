import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '../types.ts';
import { MAX_AHEAD_MS } from './admitted-rumors.ts';
import type { GuestbookStates } from './types.ts';

/**
 * Former members whose ban was lifted before they came back. Their old join must not make them members again, so the
 * owner kicks them as of the ban. `postedSince` says whether a member has posted after a given time, and so has come
 * back.
 */
export async function pendingBanKicks(
  { banned, bannedAt }: Pick<ControlState, 'banned' | 'bannedAt'>,
  latest: GuestbookStates,
  firstPostedMs: ReadonlyMap<Pubkey, number>,
  postedSince: (member: Pubkey, ms: number) => Promise<boolean>,
  nowMs: number,
): Promise<{ readonly pk: Pubkey; readonly ms: number }[]> {
  const candidates = [...bannedAt]
    .map(([pk, bannedSecs]) => ({ pk, ms: bannedSecs * 1000 }))
    .filter(({ pk, ms }) => {
      const entry = latest.get(pk);
      const hasOldJoin = entry?.state === 'join' && entry.ms <= ms;
      return !banned.has(pk) && ms <= nowMs + MAX_AHEAD_MS && hasOldJoin && (firstPostedMs.get(pk) ?? 0) <= ms;
    });
  // If the check fails, the member is left alone: a kick can be made later, but is hard to undo.
  const posted = await Promise.all(candidates.map(({ pk, ms }) => postedSince(pk, ms).catch(() => true)));
  return candidates.filter((_, index) => !posted[index]);
}

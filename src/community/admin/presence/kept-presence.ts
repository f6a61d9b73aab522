// Keeps the presence of members across a reload. Otherwise it would take half a minute until everyone is heard again.
import { deviceMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { accountScopedKey, PRESENCE_KEPT_KEY } from '#src/core/names/storage-keys.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { PRESENCE_LIFETIME_MS, type PresenceStates } from './presence-sessions.ts';

export function keepPresence(community: CommunityId, account: Pubkey, states: PresenceStates): void {
  try {
    const kept = { community, keptMs: deviceMs(), states: [...states] };
    sessionStorage.setItem(accountScopedKey(PRESENCE_KEPT_KEY, account), JSON.stringify(kept));
  } catch {
    // The next page starts without it.
  }
}

export function keptPresence(community: CommunityId, account: Pubkey): PresenceStates | undefined {
  const kept = parseJsonObject(readKept(account));
  const ageMs = deviceMs() - Number(kept?.keptMs);
  const isFresh = ageMs >= 0 && ageMs <= PRESENCE_LIFETIME_MS;
  if (!isFresh || kept?.community !== community || !Array.isArray(kept.states)) return undefined;
  return new Map(kept.states as [Pubkey, 'online' | 'away'][]);
}

function readKept(account: Pubkey): string {
  try {
    return sessionStorage.getItem(accountScopedKey(PRESENCE_KEPT_KEY, account)) ?? '';
  } catch {
    return '';
  }
}

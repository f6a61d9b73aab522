import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { RelayListEntry } from '#src/core/relay/relay-list.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { restoreSettings } from '#src/accounts/settings/sync/restore-settings.ts';
import { restoreRelayList } from './restore-relay-list.ts';

/**
 * Restores an account's relays and settings on a device that is new to it. Resolves to the relays of its relay list.
 */
export function restoreAccount(
  pool: ReadingPool,
  settings: AppContextValue,
  user: SignedInUser,
): Promise<readonly RelayListEntry[]> {
  const relayList = restoreRelayList(pool, settings, user.pubkey);
  void restoreSettings(pool, settings, user, relayList).catch(() => {}); // The settings sync tries again.
  return relayList;
}

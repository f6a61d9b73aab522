// If a site moves to other relays, its users must move too: their lists, settings and profiles are on the relays that
// the site configures, and new devices only look there.
import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { DEFAULT_APP_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { siteRelaysKey } from '#src/core/names/kv-prefixes.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { copySetup, type SetupAccess } from './copy-setup.ts';
import { useSetupAction } from './use-setup-access.ts';

const NOT_LOGGED_IN = { id: 'useSettingsKeys.notLoggedIn', defaultMessage: 'Not logged in' };

export function FollowSiteRelays(): null {
  const pubkey = useCurrentUser().user?.pubkey;
  const { isFetched } = useSettingsKeys();
  const act = useSetupAction(NOT_LOGGED_IN);
  const follow = useEffectEvent(async (account: Pubkey) => {
    const former = await formerSiteRelays(account);
    if (former) await act((access) => followSiteRelays(access, former));
  });
  useEffect(() => {
    // The next start of the app tries again.
    if (pubkey && isFetched)
      follow(pubkey).catch((error: unknown) => syncLog('relays', `not moved: ${reasonOf(error)}`));
  }, [pubkey, isFetched]);
  return null;
}

/** The relays that the site used when this account was last here. Undefined if they haven't changed. */
export async function formerSiteRelays(
  pubkey: Pubkey,
  present: readonly RelayUrl[] = DEFAULT_APP_RELAYS,
): Promise<readonly RelayUrl[] | undefined> {
  const { kv } = getLocalDb();
  const known = await kv.get(siteRelaysKey(pubkey));
  if (!Array.isArray(known)) await kv.set(siteRelaysKey(pubkey), present);
  return Array.isArray(known) && !isSameSet(known, present) ? normalizeRelayList(known) : undefined;
}

/** Rejects while a former relay still answers and the new ones don't have everything. */
export async function followSiteRelays(
  access: SetupAccess,
  former: readonly RelayUrl[],
  present: readonly RelayUrl[] = DEFAULT_APP_RELAYS,
): Promise<void> {
  const { relays, settings, user } = access;
  try {
    await copySetup({ ...access, relays: normalizeRelayList([...relays, ...former]) }, present);
  } catch (error) {
    if (!former.every(isRelayCoolingDown)) throw error;
  }
  const follow = (chosen: readonly string[]) => (isSameSet(chosen, former) ? present : chosen);
  settings.updateConfig((config: AppConfig) => ({
    ...config,
    appRelays: follow(config.appRelays),
    searchRelays: follow(config.searchRelays),
  }));
  await getLocalDb().kv.set(siteRelaysKey(user.pubkey), present);
}

const isSameSet = (some: readonly string[], others: readonly string[]): boolean =>
  normalizeRelayList(some).toSorted().join() === normalizeRelayList(others).toSorted().join();

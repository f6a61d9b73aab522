// If a site moves to other relays, its users must move too: their lists, settings and profiles are on the relays that
// the site configures, and new devices only look there.
import { useEffect, useEffectEvent } from 'react';
import { DM_RELAY_LIST_KIND } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { changeList, evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import { relayTagUrls, tagsWithout } from '#src/accounts/lists/own/list-tags.ts';
import { SEARCH_RELAY_LIST_KIND } from '#src/accounts/lists/search-relays/search-relay-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { notePublishedRelays } from '#src/accounts/settings/live/relay-choices.ts';
import { withRelayList } from '#src/accounts/settings/relay-list-in-config.ts';
import { sleep } from '#src/core/clock.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { CONFIGURED_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { siteRelaysKey } from '#src/core/names/kv-prefixes.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { copySetup, type SetupAccess } from './copy-setup.ts';
import { findRelayListOn, publishRelayList } from './relay-list.ts';
import { useSetupAction } from './use-setup-access.ts';

const NOT_LOGGED_IN = { id: 'useSettingsKeys.notLoggedIn', defaultMessage: 'Not logged in' };
const LIST_UNREAD = {
  id: 'useDmRelayList.unconfirmed',
  defaultMessage: 'Could not confirm your current DM relay list; no changes were published',
};

const MAX_WAITS = 30;
const WAIT_MS = 1_000;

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

/**
 * The relays that the site used when this account was last here. Undefined if they haven't changed, or if the site names
 * none, which is also the case when its settings couldn't be loaded.
 */
export async function formerSiteRelays(
  pubkey: Pubkey,
  present: readonly RelayUrl[] = CONFIGURED_RELAYS,
): Promise<readonly RelayUrl[] | undefined> {
  if (present.length === 0) return undefined;
  const { kv } = getLocalDb();
  const known = await kv.get(siteRelaysKey(pubkey));
  if (!Array.isArray(known)) await kv.set(siteRelaysKey(pubkey), present);
  return Array.isArray(known) && !isSameSet(known, present) ? normalizeRelayList(known) : undefined;
}

/** Rejects while a former relay still answers and the new ones don't have everything. */
export async function followSiteRelays(
  access: SetupAccess,
  former: readonly RelayUrl[],
  present: readonly RelayUrl[] = CONFIGURED_RELAYS,
): Promise<void> {
  const { relays, settings, user } = access;
  const all = { ...access, relays: normalizeRelayList([...present, ...relays, ...former]) };
  const isCopied = await copySetup(all, present).then(
    () => true,
    (error: unknown) => {
      if (!former.every(isRelayCoolingDown)) throw error;
      return false;
    },
  );
  const follow = (chosen: readonly string[]) => (isSameSet(chosen, former) ? present : chosen);
  settings.updateConfig((config: AppConfig) => ({
    ...config,
    appRelays: follow(config.appRelays),
    communityRelays: follow(config.communityRelays),
    dmRelays: follow(config.dmRelays),
    searchRelays: follow(config.searchRelays),
  }));
  // Nobody should look for the account on relays that don't have it yet. The next start tries again.
  if (!isCopied) return;
  await Promise.all([DM_RELAY_LIST_KIND, SEARCH_RELAY_LIST_KIND].map((kind) => moveList(all, kind, former, present)));
  await moveRelayList(all, former, present);
  await getLocalDb().kv.set(siteRelaysKey(user.pubkey), present);
}

/** Any list other than the one from the sign-up was the user's choice, so it stays. */
async function moveList(
  { pool, relays, store, user }: SetupAccess,
  kind: number,
  former: readonly RelayUrl[],
  present: readonly RelayUrl[],
): Promise<void> {
  const change = changeList(
    { nostr: pool, eventStore: Promise.resolve(store), user, relays },
    {
      kind,
      unconfirmed: LIST_UNREAD,
      edit: ({ newest }) =>
        newest && !newest.content && isSameSet(relayTagUrls(newest.tags), former)
          ? { tags: [...tagsWithout(newest, 'relay'), ...present.map((url) => ['relay', url])], content: '' }
          : undefined,
      keep: notePublishedRelays,
    },
  );
  await evenIfQueued(change);
}

async function moveRelayList(
  access: SetupAccess,
  former: readonly RelayUrl[],
  present: readonly RelayUrl[],
): Promise<void> {
  const { settings } = access;
  const { answered, discovery } = await findRelayListOn(access, access.relays);
  if (!discovery?.relays.every(({ read, write }) => read && write)) return;
  const published = discovery.relays.map(({ url }) => url);
  if (!isSameSet(published, former)) return;
  // A former relay must have been read, unless it is gone. That shows after a few failed connections.
  const silent = former.filter((url) => !answered.includes(url));
  for (let waits = 0; waits < MAX_WAITS && !silent.every(isRelayCoolingDown); waits++) await sleep(WAIT_MS);
  const { useUserRelays } = settings.getConfig();
  settings.updateConfig((config) => withRelayList(config, discovery));
  try {
    await publishRelayList(
      access,
      present.map((url) => ({ url, read: true, write: true })),
    );
  } finally {
    settings.updateConfig((config) => ({ ...config, useUserRelays }));
  }
}

const isSameSet = (some: readonly string[], others: readonly string[]): boolean =>
  normalizeRelayList(some).toSorted().join() === normalizeRelayList(others).toSorted().join();

import { useQuery } from '@tanstack/react-query';
import { useContext, useEffect, useEffectEvent } from 'react';
import { nextEditionSecs } from '#src/accounts/lists/own/editions.ts';
import { queryAccountRelays } from '#src/accounts/lists/own/query-account-relays.ts';
import { deliverToAccountRelays } from '#src/accounts/settings/documents/deliver-to-account-relays.ts';
import { allKeyrings } from '#src/accounts/settings/keys/settings-keyring.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { useDelayedJob } from '#src/accounts/settings/sync/delayed-job.ts';
import { useIsSettingsSyncOn } from '#src/accounts/settings/sync/use-is-settings-sync-on.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { settingsDocLock } from '#src/core/names/locks.ts';
import { favoriteGifsSyncKey } from '#src/core/names/query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { entriesForDoc, gifDocFilters, lacksEntries, readGifDocs, signGifDoc } from './favorite-gifs-docs.ts';
import {
  getFavoriteGifEntries,
  hasDeviceGifs,
  mergeFavoriteGifEntries,
  migrateDeviceGifs,
  onFavoriteGifToggled,
  removeDeviceGifs,
} from './favorite-gifs.ts';

const DELAY_MS = 400;
const READ_TIMEOUT_MS = 8_000;

/** Whoever marks a GIF finds it on their other devices. The live subscription stores what those have written. */
export function FavoriteGifsSync(): null {
  const { user } = useContext(CurrentUserContext);
  const { nostr: pool } = useNostr();
  const relaySettings = useSettings(...RELAY_SETTINGS);
  const eventStore = useEventStore();
  const { keys, isFetched, ensure } = useSettingsKeys();
  const isOn = useIsSettingsSyncOn() && isFetched && user !== undefined;
  const pubkey = user?.pubkey ?? '';

  const job = useDelayedJob(
    async () => {
      if (!user || !isOn) return;
      const ensured = await ensure();
      const key = ensured.keyring?.gifFavorites;
      if (!key) return;
      const context = { signer: user.signer, pubkey, keys: ensured };
      await withTabLock(settingsDocLock(pubkey, 'gif-favorites'), async () => {
        const store = await eventStore;
        const filters = gifDocFilters(context);
        const relays = selfStateRelays(relaySettings, pubkey);
        const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
        const { answered, events, isComplete } = await queryAccountRelays(pool, relays, filters, signal);
        if (answered.length === 0) throw new Error('No account relay answered');
        const { entries, head } = await readGifDocs(context, [...events, ...(await store.query(filters))]);
        // Whatever stands there would be lost.
        if (head && !head.entries) throw new Error('The newest favourite GIFs could not be decrypted');
        await mergeFavoriteGifEntries(pubkey, entries);
        await migrateDeviceGifs(pubkey);

        const records = entriesForDoc(getFavoriteGifEntries(pubkey));
        if (!lacksEntries(head?.entries, records)) return removeDeviceGifs();
        const createdAtSecs = nextEditionSecs(head?.event, isComplete, nowSeconds());
        await deliverToAccountRelays(pool, store, await signGifDoc(key, records, createdAtSecs), answered, {
          label: 'GIF favorites',
          beforePublish: removeDeviceGifs,
          inheritPendingTargets: false,
        });
      });
    },
    { delayMs: DELAY_MS, failure: 'Failed to sync GIF favorites:' },
  );
  useEffect(
    () =>
      onFavoriteGifToggled((account) => {
        if (account === pubkey) job.request();
      }),
    [job, pubkey],
  );

  const roots = allKeyrings(keys).map(({ id }) => id);
  const { data: docs } = useQuery({
    queryKey: favoriteGifsSyncKey(pubkey, roots),
    queryFn: async () => {
      if (!user) return null;
      const context = { signer: user.signer, pubkey, keys };
      return readGifDocs(context, await (await eventStore).query(gifDocFilters(context)));
    },
    enabled: isOn,
    staleTime: Infinity,
    structuralSharing: false,
  });
  const adopt = useEffectEvent(async () => {
    if (!docs) return;
    await mergeFavoriteGifEntries(pubkey, docs.entries);
    const isUnsent = lacksEntries(docs.head?.entries, entriesForDoc(getFavoriteGifEntries(pubkey)));
    if (isUnsent || hasDeviceGifs()) job.request();
  });
  useEffect(() => void adopt(), [docs]);
  return null;
}

import { useQuery } from '@tanstack/react-query';
import { useContext, useEffect, useEffectEvent } from 'react';
import { allKeyrings } from '#src/accounts/settings/keys/settings-keyring.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { useDelayedJob } from '#src/accounts/settings/sync/delayed-job.ts';
import { useIsSettingsSyncOn } from '#src/accounts/settings/sync/use-is-settings-sync-on.ts';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { favoriteGifsSyncKey } from '#src/core/names/later-query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { entriesForDoc, gifDocFilters, lacksEntries, readGifDocs } from './favorite-gifs-docs.ts';
import {
  getFavoriteGifEntries,
  hasDeviceGifs,
  mergeFavoriteGifEntries,
  onFavoriteGifToggled,
} from './favorite-gifs.ts';
import { syncFavoriteGifs } from './sync-favorite-gifs.ts';

const DELAY_MS = 400;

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
      const relays = selfStateRelays(relaySettings, pubkey);
      await syncFavoriteGifs({ pool, store: await eventStore, user, keys: await ensure(), relays });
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

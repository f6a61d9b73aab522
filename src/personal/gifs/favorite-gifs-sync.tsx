import { useQuery } from '@tanstack/react-query';
import { useContext, useEffect, useEffectEvent } from 'react';
import { allKeyrings } from '#src/accounts/settings/keys/settings-keyring.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { useDelayedJob } from '#src/accounts/settings/sync/delayed-job.ts';
import { useIsSettingsSyncOn } from '#src/accounts/settings/sync/use-is-settings-sync-on.ts';
import { useSettingsStart } from '#src/accounts/settings/sync/use-settings-start.ts';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { GIF_FAVORITES_SYNC_KEY } from '#src/core/names/query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { gifDocFilters, lacksEntries, planGifDocs, readGifDocs } from './favorite-gifs-docs.ts';
import {
  favoriteGifsReady,
  getFavoriteGifEntries,
  hasDeviceGifs,
  mergeFavoriteGifEntries,
  onFavoriteGifToggled,
} from './favorite-gifs.ts';
import { syncFavoriteGifs } from './sync-favorite-gifs.ts';

/** Query key of the account's documents, for these settings roots. */
const favoriteGifsSyncKey = (pubkey: string, roots: readonly string[]) =>
  [...GIF_FAVORITES_SYNC_KEY, pubkey, roots.join()] as const;

const DELAY_MS = 400;

/** Syncs the favourite GIFs to the account's other devices. The live subscription stores what those have written. */
export function FavoriteGifsSync(): null {
  const { user } = useContext(CurrentUserContext);
  const { nostr: pool } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const eventStore = useEventStore();
  const { keys, isFetched, ensure } = useSettingsKeys();
  const isOn = useIsSettingsSyncOn() && isFetched && user !== undefined;
  const pubkey = user?.pubkey ?? '';
  const { canStart, start } = useSettingsStart();

  const job = useDelayedJob(
    async () => {
      if (!user) return;
      if (canStart) await start();
      const relays = selfStateRelays(relaySettings, pubkey);
      await syncFavoriteGifs({ pool, store: await eventStore, user, keys: await ensure(), relays });
    },
    { delayMs: DELAY_MS, failure: 'Failed to sync GIF favorites:' },
  );
  const isWanted = isOn || canStart;
  useEffect(
    () => (isWanted ? onFavoriteGifToggled((account) => account === pubkey && job.request()) : undefined),
    [isWanted, job, pubkey],
  );
  const hasFavorites = useEffectEvent(async () => {
    await favoriteGifsReady();
    return getFavoriteGifEntries(pubkey).length > 0;
  });
  // GIFs may have been marked before this component was mounted, or by a version that didn't start the sync.
  useEffect(() => {
    if (canStart) void hasFavorites().then((has) => has && job.request());
  }, [canStart, job, pubkey]);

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
    const held = docs.heads.map((head) => (head ? head.entries : []));
    const planned = planGifDocs(getFavoriteGifEntries(pubkey), held);
    const isUnsent = planned.some((entries, at) => lacksEntries(held[at], entries));
    if (isUnsent || hasDeviceGifs()) job.request();
  });
  useEffect(() => void adopt(), [docs]);
  return null;
}

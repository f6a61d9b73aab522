import { nextEditionSecs } from '#src/accounts/lists/own/editions.ts';
import { queryAccountRelays } from '#src/accounts/lists/own/query-account-relays.ts';
import { deliverToAccountRelays } from '#src/accounts/settings/documents/deliver-to-account-relays.ts';
import type { SettingsDocAccess } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { settingsDocLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { entriesForDoc, gifDocFilters, lacksEntries, readGifDocs, signGifDoc } from './favorite-gifs-docs.ts';
import {
  getFavoriteGifEntries,
  mergeFavoriteGifEntries,
  migrateDeviceGifs,
  removeDeviceGifs,
} from './favorite-gifs.ts';

const READ_TIMEOUT_MS = 8_000;

/** Reads the favourites on the account's relays, and writes what these lack. */
export async function syncFavoriteGifs({ keys, pool, relays, store, user }: SettingsDocAccess): Promise<void> {
  const { pubkey, signer } = user;
  const key = keys.keyring?.gifFavorites;
  if (!key) return;
  const context = { signer, pubkey, keys };
  await withTabLock(settingsDocLock(pubkey, 'gif-favorites'), async () => {
    const filters = gifDocFilters(context);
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
}

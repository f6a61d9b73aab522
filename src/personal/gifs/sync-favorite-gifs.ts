import { nextEditionSecs } from '#src/accounts/lists/own/editions.ts';
import { noteMissedRelays } from '#src/accounts/lists/own/missed-relays.ts';
import { queryAccountRelays } from '#src/accounts/lists/own/query-account-relays.ts';
import { deliverToAccountRelays } from '#src/accounts/settings/documents/deliver-to-account-relays.ts';
import type { SettingsDocAccess } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { settingsDocLock } from '#src/core/names/locks.ts';
import { readOutboxRecord } from '#src/core/publish/outbox.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { gifDocFilters, gifKeysOf, lacksEntries, planGifDocs, readGifDocs, signGifDoc } from './favorite-gifs-docs.ts';
import {
  getFavoriteGifEntries,
  mergeFavoriteGifEntries,
  migrateDeviceGifs,
  removeDeviceGifs,
} from './favorite-gifs.ts';

const READ_TIMEOUT_MS = 8_000;

/** Reads the favourites from the account's relays, and writes what is missing there. */
export async function syncFavoriteGifs({ keys, pool, relays, store, user }: SettingsDocAccess): Promise<void> {
  const { pubkey, signer } = user;
  const { keyring } = keys;
  if (!keyring) return;
  const context = { signer, pubkey, keys };
  await withTabLock(settingsDocLock(pubkey, 'gif-favorites'), async () => {
    const filters = gifDocFilters(context);
    const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
    const { answered, events, isComplete } = await queryAccountRelays(pool, relays, filters, signal);
    if (answered.length === 0) throw new Error('No account relay answered');
    const known = [...events, ...(await store.query(filters))];
    const { entries, heads } = await readGifDocs(context, known);
    // A new edition would overwrite its entries.
    if (heads[0] && !heads[0].entries) throw new Error('The newest favourite GIFs could not be decrypted');
    await mergeFavoriteGifEntries(pubkey, entries);
    await migrateDeviceGifs(pubkey);

    const onRelays = (await readGifDocs(context, events)).heads;
    const held = heads.map((head, at) => (head && !head.entries ? undefined : (onRelays[at]?.entries ?? [])));
    const planned = planGifDocs(getFavoriteGifEntries(pubkey), held);
    const keysOfDocs = gifKeysOf(keyring);
    // The first document comes last, so that entries that leave it are already stored in another one.
    for (const [at, records] of [...planned.entries()].toReversed()) {
      const key = keysOfDocs[at];
      if (!key || !lacksEntries(held[at], records)) continue;
      noteMissedRelays(pubkey, relays, answered);
      const createdAtSecs = nextEditionSecs(heads[at]?.event, isComplete, nowSeconds());
      const signAt = (secs: number) => signGifDoc(key, records, secs);
      const event = await signAt(createdAtSecs);
      await deliverToAccountRelays(pool, store, event, answered, {
        label: 'GIF favorites',
        known,
        signAt,
        inheritPendingTargets: false,
      }).catch(async (error: unknown) => {
        const isOnSomeRelay = isPublishQueuedError(error) && !(await readOutboxRecord(event.id));
        if (!isOnSomeRelay) throw error;
      });
    }
    removeDeviceGifs();
  });
}

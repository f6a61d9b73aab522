import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setClockOffset } from '#src/core/clock.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import {
  type AccountNetwork,
  pubkey,
  REFUSES_FUTURE,
  startAccountNetwork,
  user,
  YEAR_MS,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { favoriteGifs, favoriteGifsReady, mergeFavoriteGifEntries, toggleFavoriteGif } from './favorite-gifs.ts';
import type { FavoriteGifEntry } from './merge-favorite-gifs.ts';
import { syncFavoriteGifs } from './sync-favorite-gifs.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const keys = { keyring: deriveSettingsKeyring('5a'.repeat(32)), previous: [] };
const gif = (id: string) => ({
  id,
  title: 'x'.repeat(700),
  url: `https://gifs.example/${id}.gif`,
  width: 1,
  height: 1,
});
const marked = (id: number): FavoriteGifEntry => ({
  gif: gif(`${id}`),
  favorite: true,
  updatedAt: id,
  operationId: `${id}`,
});

async function openDevice() {
  resetKvPrefixMaps();
  const { eventStore, nostr, relays } = await network.openDevice();
  await favoriteGifsReady();
  return { pool: nostr, store: await eventStore, user, relays, keys };
}

test('all favourite GIFs reach another device, even if the relays refuse some documents at first', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const phone = await openDevice();
  await mergeFavoriteGifEntries(
    pubkey,
    Array.from({ length: 152 }, (_, at) => marked(at + 1)),
  );
  await syncFavoriteGifs(phone);

  await toggleFavoriteGif(pubkey, gif('new'));
  // The relays refuse the other documents, so the GIF that should move there stays in the first one.
  const latest = () => network.relays[0].events.filter((event) => event.pubkey === keys.keyring.gifFavorites.pubkey);
  const before = latest();
  const older = new Set(keys.keyring.olderGifFavorites.map((key) => key.pubkey));
  const refuseEvents = ({ pubkey: author }: { readonly pubkey: string }) =>
    older.has(author) ? 'blocked: not now' : undefined;
  for (const relay of network.relays) relay.script({ refuseEvents });
  await expect(syncFavoriteGifs(phone)).rejects.toThrow();
  expect(latest()).toEqual(before);
  for (const relay of network.relays) relay.script();
  await syncFavoriteGifs(phone);

  const laptop = await openDevice();
  expect(favoriteGifs(pubkey)).toEqual([]);
  await syncFavoriteGifs(laptop);
  expect(favoriteGifs(pubkey)).toHaveLength(153);
  expect(favoriteGifs(pubkey)[0]?.id).toBe('new');
});

test('relays that refuse future dates get new favourites although the document is dated a year ahead', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const phone = await openDevice();
  const [lax, strict] = network.relays;
  strict.script(REFUSES_FUTURE);
  for (const aheadMs of [YEAR_MS, 0]) {
    setClockOffset(aheadMs);
    await toggleFavoriteGif(pubkey, gif(`${aheadMs}`));
    await syncFavoriteGifs(phone);
  }
  lax.clear();
  const laptop = await openDevice();
  await syncFavoriteGifs(laptop);
  expect(favoriteGifs(pubkey)).toHaveLength(2);
});

// Favourite GIFs. Those of an account are synced to its other devices (`favorite-gifs-sync.tsx`). Without an account,
// the device stores a plain list, which the next account takes over.
import { randomId } from '#src/accounts/signers/random-id.ts';
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { FAVORITE_GIFS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { favoriteGifsLock } from '#src/core/names/locks.ts';
import { DEVICE_GIFS_KEY } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { Gif } from './gif.ts';
import { mergeGifEntrySets, readFavoriteGifEntries, readGifs, type FavoriteGifEntry } from './merge-favorite-gifs.ts';

/** By account. */
const stored = new KvPrefixMap<readonly FavoriteGifEntry[]>({ prefix: FAVORITE_GIFS_PREFIX });
const changes = new Listeners();
const toggles = new Listeners<[pubkey: string]>();

export const favoriteGifsReady = (): Promise<void> => stored.ready();

/** Includes GIFs that are no longer favourites. Latest change first. */
export const getFavoriteGifEntries = (pubkey: string): readonly FavoriteGifEntry[] => stored.get(pubkey) ?? NO_ENTRIES;

/** Notifies about changes that the user makes on this device, not about synced ones. */
export const onFavoriteGifToggled = (listener: (pubkey: string) => void): Release => toggles.subscribe(listener);

/** Adds what other devices have written. */
export const mergeFavoriteGifEntries = (pubkey: string, entries: readonly FavoriteGifEntry[]): Promise<void> =>
  change(pubkey, () => entries);

/** Adds a GIF to the favourites, or removes it. */
export async function toggleFavoriteGif(pubkey: string | undefined, gif: Gif): Promise<void> {
  if (!pubkey) {
    const gifs = readDeviceGifs();
    const others = gifs.filter(({ id }) => id !== gif.id);
    writeDeviceGifs(others.length < gifs.length ? others : [...gifs, gif]);
    return;
  }
  await change(pubkey, (entries) => {
    const isFavorite = favoritesOf(entries, readDeviceGifs()).some(({ id }) => id === gif.id);
    // The last operation has to win, even if this device's clock is slow.
    const updatedAt = Math.max(deviceMs(), 1 + (entries[0]?.updatedAt ?? 0));
    return [{ gif, favorite: !isFavorite, updatedAt, operationId: randomId() }];
  });
  toggles.notify(pubkey);
}

/** Gives the account the GIFs that were marked before the login. The account's own entries win. */
export async function migrateDeviceGifs(pubkey: string): Promise<void> {
  const gifs = readDeviceGifs();
  if (gifs.length === 0) return;
  await change(pubkey, (entries) => asOldEntries(gifs).filter(({ gif }) => !hasEntry(entries, gif)));
}

/** Call it once the account's other devices can get them. */
export const removeDeviceGifs = (): void => writeDeviceGifs([]);
export const hasDeviceGifs = (): boolean => readDeviceGifs().length > 0;

/** Latest first. Returns the same array until something changes. */
export function favoriteGifs(pubkey: string | undefined): readonly Gif[] {
  const entries = pubkey ? getFavoriteGifEntries(pubkey) : NO_ENTRIES;
  const deviceText = readLocal(DEVICE_GIFS_KEY);
  if (shown?.entries !== entries || shown.deviceText !== deviceText) {
    shown = { entries, deviceText, gifs: favoritesOf(entries, readDeviceGifs()) };
  }
  return shown.gifs;
}

/** Also loads the stored favourites, and notifies about changes by other tabs. */
export function subscribeFavoriteGifs(listener: () => void): Release {
  void stored.ready();
  const releases = [stored.subscribe(listener), changes.subscribe(listener)];
  const onStorage = ({ key }: StorageEvent) => (key === null || key === DEVICE_GIFS_KEY) && listener();
  window.addEventListener('storage', onStorage);
  return () => {
    window.removeEventListener('storage', onStorage);
    for (const release of releases) release();
  };
}

const NO_ENTRIES: readonly FavoriteGifEntry[] = [];
let shown:
  | {
      readonly entries: readonly FavoriteGifEntry[];
      readonly deviceText: string | null;
      readonly gifs: readonly Gif[];
    }
  | undefined;

/** Changes run one at a time, each on the latest state that any tab has stored. */
function change(
  pubkey: string,
  plan: (entries: readonly FavoriteGifEntry[]) => readonly FavoriteGifEntry[],
): Promise<void> {
  return withTabLock(favoriteGifsLock(pubkey), async () => {
    await stored.ready();
    const known = readFavoriteGifEntries(await stored.latest(pubkey));
    const next = mergeGifEntrySets(known, plan(known));
    if (JSON.stringify(next) !== JSON.stringify(known)) stored.set(pubkey, next);
  });
}

const hasEntry = (entries: readonly FavoriteGifEntry[], { id }: Gif): boolean =>
  entries.some(({ gif }) => gif.id === id);

/** Includes the device's list until the account has taken it over. */
function favoritesOf(entries: readonly FavoriteGifEntry[], deviceGifs: readonly Gif[]): readonly Gif[] {
  const ofDevice = asOldEntries(deviceGifs).filter(({ gif }) => !hasEntry(entries, gif));
  return mergeGifEntrySets(entries, ofDevice).flatMap(({ favorite, gif }) => (favorite ? [gif] : []));
}

/** With dates older than any real one. */
const asOldEntries = (gifs: readonly Gif[]): FavoriteGifEntry[] =>
  gifs.map((gif, at) => ({ gif, favorite: true, updatedAt: at + 1, operationId: gif.id }));

function readDeviceGifs(): readonly Gif[] {
  try {
    return readGifs(JSON.parse(readLocal(DEVICE_GIFS_KEY) ?? '[]'));
  } catch {
    return [];
  }
}

function writeDeviceGifs(gifs: readonly Gif[]): void {
  writeLocal(DEVICE_GIFS_KEY, gifs.length > 0 ? JSON.stringify(gifs) : null);
  changes.notify();
}

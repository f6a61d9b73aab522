import 'fake-indexeddb/auto';
import { beforeEach, expect, test } from 'vitest';
import { DEVICE_GIFS_KEY } from '#src/core/names/storage-keys.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import {
  favoriteGifs,
  favoriteGifsReady,
  getFavoriteGifEntries,
  mergeFavoriteGifEntries,
  migrateDeviceGifs,
  toggleFavoriteGif,
} from './favorite-gifs.ts';
import type { Gif } from './gif.ts';
import { mergeGifEntrySets, readFavoriteGifEntries, type FavoriteGifEntry } from './merge-favorite-gifs.ts';

let account = '';
let count = 0;
beforeEach(() => {
  account = `account ${++count}`;
  localStorage.clear();
});

const gif = (id: string): Gif => ({ id, title: id, url: `https://gifs.example/${id}.gif`, width: 200, height: 100 });
const entry = (id: string, updatedAt: number, favorite: boolean, operationId = 'a'): FavoriteGifEntry => ({
  gif: gif(id),
  favorite,
  updatedAt,
  operationId,
});
const shown = (pubkey?: string) => favoriteGifs(pubkey).map(({ id }) => id);

test('mergeGifEntrySets keeps the latest operation on each GIF, regardless of the order', () => {
  const phone = [entry('cat', 5, true), entry('rain', 7, true, 'b')];
  const laptop = [entry('cat', 6, false), entry('rain', 7, false, 'c')];
  const merged = mergeGifEntrySets(phone, laptop);
  expect(merged).toEqual([laptop[1], laptop[0]]);
  expect(mergeGifEntrySets(laptop, phone)).toEqual(merged);
});

test('readFavoriteGifEntries skips invalid entries and keeps unknown fields', () => {
  const whole = { ...entry('cat', 5, true), gif: { ...gif('cat'), rating: 'g' } };
  const { width: _, ...withoutWidth } = gif('rain');
  const broken = [null, entry('rain', Number.NaN, true), { ...entry('rain', 5, true), gif: withoutWidth }];
  expect(readFavoriteGifEntries([...broken, whole])).toEqual([whole]);
  expect(readFavoriteGifEntries({ length: 1 })).toEqual([]);
});

test('a change on this device is the latest one, even if its clock is behind', async () => {
  await mergeFavoriteGifEntries(account, [entry('cat', 9_999_999_999_999, true)]);
  await Promise.all([toggleFavoriteGif(account, gif('cat')), toggleFavoriteGif(account, gif('rain'))]);
  expect(shown(account)).toEqual(['rain']);
  expect(getFavoriteGifEntries(account).map(({ updatedAt }) => updatedAt - 9_999_999_999_999)).toEqual([2, 1]);
});

test('favourite GIFs survive a reload, also those that another tab has stored', async () => {
  await toggleFavoriteGif(account, gif('cat'));
  resetKvPrefixMaps();
  await toggleFavoriteGif(account, gif('rain'));
  resetKvPrefixMaps();
  await favoriteGifsReady();
  expect(shown(account)).toEqual(['rain', 'cat']);
});

test('an account takes over the favourite GIFs that were added before the login', async () => {
  for (const id of ['cat', 'moon', 'rain', 'moon']) await toggleFavoriteGif(undefined, gif(id));
  expect(shown()).toEqual(['rain', 'cat']);
  expect(shown(account)).toEqual(['rain', 'cat']);
  await toggleFavoriteGif(account, gif('cat'));
  expect(shown(account)).toEqual(['rain']);

  await migrateDeviceGifs(account);
  const migrated = getFavoriteGifEntries(account);
  expect(migrated.map((each) => [each.gif.id, each.favorite])).toEqual([
    ['cat', false],
    ['rain', true],
  ]);
  await migrateDeviceGifs(account);
  expect(getFavoriteGifEntries(account)).toBe(migrated);
});

test('a stored value that is no list counts as empty', () => {
  localStorage.setItem(DEVICE_GIFS_KEY, '{"0":1}');
  expect(shown()).toEqual([]);
});

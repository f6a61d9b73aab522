import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND } from '#src/accounts/settings/keys/settings-root.ts';
import { PowSecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { gifDocFilters, lacksEntries, planGifDocs, readGifDocs, signGifDoc } from './favorite-gifs-docs.ts';
import type { FavoriteGifEntry } from './merge-favorite-gifs.ts';

const secretKey = generateSecretKey();
const pubkey = getPublicKey(secretKey);
const signer = new PowSecretKeySigner(secretKey);
const [keyring, former] = [deriveSettingsKeyring('ab'.repeat(32)), deriveSettingsKeyring('cd'.repeat(32))];
const context = { signer, pubkey, keys: { keyring, previous: [former] } };

const entry = (id: string, title = ''): FavoriteGifEntry => ({
  gif: { id, title, url: `https://gifs.example/${id}.gif`, width: 1, height: 1 },
  favorite: true,
  updatedAt: 1,
  operationId: id,
});

const ofDevice = async (deviceId: string, d: string) =>
  signer.signEvent({
    kind: APP_DATA_KIND,
    created_at: 1,
    tags: [
      ['d', `sarvik/gif-favorites/${d}`],
      ['t', 'sarvik-gif-favorites'],
    ],
    content: await signer.nip44.encrypt(pubkey, JSON.stringify({ version: 1, deviceId, records: [entry(deviceId)] })),
  });

test('readGifDocs finds favourites under every settings root and in documents of older builds', async () => {
  const head = await signGifDoc(keyring.gifFavorites, [entry('now')], 20);
  const overwritten = await signGifDoc(keyring.gifFavorites, [entry('before')], 10);
  const events = [
    overwritten,
    head,
    await signGifDoc(former.gifFavorites, [entry('former')], 30),
    await ofDevice('phone', 'phone'),
    await ofDevice('laptop', 'not the laptop'),
  ];
  const read = await readGifDocs(context, events);
  expect(read.entries.map(({ gif }) => gif.id).toSorted()).toEqual(['before', 'former', 'now', 'phone']);
  expect(read.heads[0]).toMatchObject({ event: { id: head.id }, entries: [{ operationId: 'now' }] });
  const authors = gifDocFilters(context).flatMap((filter) => filter.authors);
  const olderOf = [keyring, former].flatMap(({ olderGifFavorites }) => olderGifFavorites.map((key) => key.pubkey));
  expect(new Set(authors)).toEqual(
    new Set([keyring.gifFavorites.pubkey, former.gifFavorites.pubkey, pubkey, ...olderOf]),
  );
});

test('readGifDocs reports an unreadable newest document, not a missing one', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const older = await signGifDoc(keyring.gifFavorites, [entry('before')], 10);
  const { d, signer: ofDoc } = keyring.gifFavorites;
  const sealed = await ofDoc.signEvent({ kind: APP_DATA_KIND, created_at: 20, tags: [['d', d]], content: 'sealed' });
  const { entries, heads } = await readGifDocs(context, [older, sealed]);
  expect([entries.length, heads[0]?.event.id, heads[0]?.entries]).toEqual([1, sealed.id, undefined]);
});

const many = (count: number) => Array.from({ length: count }, (_, at) => entry(String(count - at), 'x'.repeat(700)));
const NONE = [[], [], [], []];

test('planGifDocs puts the newest favourites first, and a new one changes two documents at most', () => {
  const before = planGifDocs(many(152), NONE);
  expect(before.flat()).toHaveLength(152);
  expect(before[0]?.[0]?.gif.id).toBe('152');
  for (const records of before) expect(JSON.stringify(records).length).toBeLessThan(40_960);

  const after = planGifDocs(many(153), before);
  expect(new Set(after.flat().map(({ gif }) => gif.id)).size).toBe(153);
  expect(after[0]?.[0]?.gif.id).toBe('153');
  expect(after.filter((records, at) => lacksEntries(before[at], records))).toHaveLength(2);
  expect(planGifDocs(many(153), after)).toEqual(after);
});

test('planGifDocs puts nothing into a document that can’t be read', () => {
  const planned = planGifDocs(many(100), [[], undefined, [], []]);
  expect([planned[1], planned.flat().length]).toEqual([[], 100]);
});

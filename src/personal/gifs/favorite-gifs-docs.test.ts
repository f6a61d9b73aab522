import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND } from '#src/accounts/settings/keys/settings-root.ts';
import { PowSecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { entriesForDoc, gifDocFilters, lacksEntries, readGifDocs, signGifDoc } from './favorite-gifs-docs.ts';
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

test('favourites are found under every root, and in the documents of older builds', async () => {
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
  expect(read.head).toMatchObject({ event: { id: head.id }, entries: [{ operationId: 'now' }] });
  expect(gifDocFilters(context).flatMap(({ authors }) => authors)).toEqual([
    keyring.gifFavorites.pubkey,
    former.gifFavorites.pubkey,
    pubkey,
  ]);
});

test('a newest document that can’t be read is no missing one', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const older = await signGifDoc(keyring.gifFavorites, [entry('before')], 10);
  const { d, signer: ofDoc } = keyring.gifFavorites;
  const sealed = await ofDoc.signEvent({ kind: APP_DATA_KIND, created_at: 20, tags: [['d', d]], content: 'sealed' });
  const { entries, head } = await readGifDocs(context, [older, sealed]);
  expect([entries.length, head?.event.id, head?.entries]).toEqual([1, sealed.id, undefined]);
});

test('a document stays small enough for relays, and is written only for what it lacks', () => {
  const entries = Array.from({ length: 100 }, (_, at) => entry(String(at), 'x'.repeat(900)));
  const written = entriesForDoc(entries);
  expect(written.length).toBeGreaterThan(30);
  expect(JSON.stringify(written).length).toBeLessThan(40_100);
  expect([lacksEntries(entries, written), lacksEntries(written, entries), lacksEntries(undefined, [])]).toEqual([
    false,
    true,
    false,
  ]);
});

// The favourite GIFs of an account as its relays keep them: encrypted, under a key of their own.
import {
  allKeyrings,
  settingsKeyForEvent,
  type SettingsDocKey,
  type SettingsKeys,
} from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND, dTagOf } from '#src/accounts/settings/keys/settings-root.ts';
import type { NostrEvent, NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { readFavoriteGifEntries, type FavoriteGifEntry } from './merge-favorite-gifs.ts';

export interface GifDocsContext {
  /** The account's. */
  readonly signer: Signer;
  readonly pubkey: string;
  readonly keys: SettingsKeys;
}

/** Older builds wrote one document for each device, signed by the account. They are only read. */
const DEVICE_DOCS_TAG = 'sarvik-gif-favorites';
const DEVICE_DOC_PREFIX = 'sarvik/gif-favorites/';
/** An earlier edition may hold what another device has overwritten. */
const READ_EDITIONS = 5;
/** Encrypted and in Base64 it becomes half as long again, and many relays refuse events from 64 KiB on. */
const MAX_BYTES = 40_000;

const gifKeys = (keys: SettingsKeys): readonly SettingsDocKey[] =>
  allKeyrings(keys).map(({ gifFavorites }) => gifFavorites);

export const gifDocFilters = ({ keys, pubkey }: Omit<GifDocsContext, 'signer'>): NostrFilter[] => [
  ...gifKeys(keys).map(({ d, pubkey: author }) => ({
    kinds: [APP_DATA_KIND],
    authors: [author],
    '#d': [d],
    limit: READ_EDITIONS,
  })),
  { kinds: [APP_DATA_KIND], authors: [pubkey], '#t': [DEVICE_DOCS_TAG] },
];

export interface GifDocs {
  /** Of all documents together. */
  readonly entries: readonly FavoriteGifEntry[];
  /** The document that the next one replaces. Without entries it can't be read. */
  readonly head?: { readonly event: Rumor; readonly entries: readonly FavoriteGifEntry[] | undefined };
}

export async function readGifDocs(context: GifDocsContext, events: readonly Rumor[]): Promise<GifDocs> {
  const { keys, pubkey, signer } = context;
  const distinct = [...new Map(events.map((event) => [event.id, event])).values()].toSorted(newerFirst);
  const ofKey = (key: SettingsDocKey) =>
    distinct.filter((event) => settingsKeyForEvent(allKeyrings(keys), event) === key).slice(0, READ_EDITIONS);
  const ofDevices = new Map<string, Rumor>();
  for (const event of distinct) {
    const d = dTagOf(event) ?? '';
    if (event.pubkey === pubkey && d.startsWith(DEVICE_DOC_PREFIX) && !ofDevices.has(d)) ofDevices.set(d, event);
  }
  const derived = gifKeys(keys).flatMap((key) => ofKey(key).map((event) => ({ event, signer: key.signer })));
  const opened = await Promise.all(
    [...derived, ...[...ofDevices.values()].map((event) => ({ event, signer }))].map(async (source) => ({
      event: source.event,
      entries: await openDoc(source.event, source.signer),
    })),
  );
  const current = keys.keyring?.gifFavorites;
  const head = current && opened.find(({ event }) => event.pubkey === current.pubkey);
  return { entries: opened.flatMap(({ entries }) => entries ?? []), ...(head && { head }) };
}

async function openDoc(event: Rumor, signer: Signer): Promise<readonly FavoriteGifEntry[] | undefined> {
  try {
    const doc = parseJsonObject((await signer.nip44?.decrypt(event.pubkey, event.content)) ?? '');
    const isOfDevice = doc?.version === 1 && dTagOf(event) === `${DEVICE_DOC_PREFIX}${String(doc.deviceId)}`;
    if (!doc || !Array.isArray(doc.records) || (doc.version !== 2 && !isOfDevice)) return undefined;
    return readFavoriteGifEntries(doc.records);
  } catch (error) {
    console.warn('Favourite GIFs could not be read:', error);
    return undefined;
  }
}

/** The latest, as many as relays take. */
export function entriesForDoc(entries: readonly FavoriteGifEntry[]): readonly FavoriteGifEntry[] {
  const encoder = new TextEncoder();
  let bytes = 0;
  const tooMany = entries.findIndex((entry) => {
    bytes += encoder.encode(JSON.stringify(entry)).length + 1;
    return bytes > MAX_BYTES;
  });
  return tooMany < 0 ? entries : entries.slice(0, tooMany);
}

/** Whether the document lacks any of these. What it has beside them is no reason to write it. */
export const lacksEntries = (
  doc: readonly FavoriteGifEntry[] | undefined,
  entries: readonly FavoriteGifEntry[],
): boolean => {
  const operations = new Set(doc?.map(({ operationId }) => operationId));
  return entries.some(({ operationId }) => !operations.has(operationId));
};

export async function signGifDoc(
  { d, pubkey, signer }: SettingsDocKey,
  records: readonly FavoriteGifEntry[],
  createdAtSecs: number,
): Promise<NostrEvent> {
  if (!signer.nip44) throw new Error('No settings root');
  return signer.signEvent({
    kind: APP_DATA_KIND,
    content: await signer.nip44.encrypt(pubkey, JSON.stringify({ version: 2, records })),
    tags: [['d', d]],
    created_at: createdAtSecs,
  });
}

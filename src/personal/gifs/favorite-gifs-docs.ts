// An account's favourite GIFs on its relays, encrypted under their own keys.
import { jsonBytes, MAX_VALUES_BYTES } from '#src/accounts/settings/documents/document-size.ts';
import {
  allKeyrings,
  settingsKeyForEvent,
  type SettingsDocKey,
  type SettingsKeyring,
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

/** Older versions wrote one document for each device, signed by the account. These are only read. */
const DEVICE_DOCS_TAG = 'sarvik-gif-favorites';
const DEVICE_DOC_PREFIX = 'sarvik/gif-favorites/';
/** Earlier editions may contain entries that another device has overwritten. */
const READ_EDITIONS = 5;

/** The first document contains the latest entries. */
export const gifKeysOf = ({ gifFavorites, olderGifFavorites }: SettingsKeyring): readonly SettingsDocKey[] => [
  gifFavorites,
  ...olderGifFavorites,
];

export const gifDocFilters = ({ keys, pubkey }: Omit<GifDocsContext, 'signer'>): NostrFilter[] => [
  ...allKeyrings(keys).flatMap(({ gifFavorites, olderGifFavorites }) => [
    { kinds: [APP_DATA_KIND], authors: [gifFavorites.pubkey], '#d': [gifFavorites.d], limit: READ_EDITIONS },
    // These rarely change.
    { kinds: [APP_DATA_KIND], authors: olderGifFavorites.map((key) => key.pubkey) },
  ]),
  { kinds: [APP_DATA_KIND], authors: [pubkey], '#t': [DEVICE_DOCS_TAG] },
];

type Entries = readonly FavoriteGifEntry[];

export interface GifDocs {
  /** Of all documents. */
  readonly entries: Entries;
  /**
   * The newest edition of each document, which the next one replaces. `entries` is undefined if it can't be decrypted.
   */
  readonly heads: readonly ({ readonly event: Rumor; readonly entries: Entries | undefined } | undefined)[];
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
  const derived = allKeyrings(keys)
    .flatMap(gifKeysOf)
    .flatMap((key) => ofKey(key).map((event) => ({ event, signer: key.signer })));
  const opened = await Promise.all(
    [...derived, ...[...ofDevices.values()].map((event) => ({ event, signer }))].map(async (source) => ({
      event: source.event,
      entries: await openDoc(source.event, source.signer),
    })),
  );
  const current = keys.keyring ? gifKeysOf(keys.keyring) : [];
  return {
    entries: opened.flatMap(({ entries }) => entries ?? []),
    heads: current.map((key) => opened.find(({ event }) => event.pubkey === key.pubkey)),
  };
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

/**
 * Distributes the entries over the documents. The latest are in the first one. What doesn't fit there moves to another
 * document and stays there, so that a new favourite changes at most two documents. `held`: the entries of the documents
 * on relays. A document without known entries can't be decrypted and stays unchanged.
 */
export function planGifDocs(entries: Entries, held: readonly (Entries | undefined)[]): readonly Entries[] {
  const current = new Set(entries.map(({ operationId }) => operationId));
  const [, ...older] = held.map((doc) => doc?.filter(({ operationId }) => current.has(operationId)));
  const settled = new Set(older.flatMap((doc) => doc ?? []).map(({ operationId }) => operationId));
  const open = entries.filter(({ operationId }) => !settled.has(operationId));
  const latest = fitting(open, []);
  let others = open.slice(latest.length);
  const grown = older.map((doc) => {
    const added = doc ? fitting(others, doc) : [];
    others = others.slice(added.length);
    return [...(doc ?? []), ...added];
  });
  return [latest, ...grown];
}

/** As many of the first entries as a document can take in addition to `beside`. */
function fitting(entries: Entries, beside: Entries): Entries {
  let bytes = jsonBytes(beside);
  const tooMany = entries.findIndex((entry) => (bytes += jsonBytes(entry) + 1) > MAX_VALUES_BYTES);
  return tooMany < 0 ? entries : entries.slice(0, tooMany);
}

/** Whether the document lacks any of these entries. Additional entries are no reason to rewrite it. */
export const lacksEntries = (doc: Entries | undefined, entries: Entries): boolean => {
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

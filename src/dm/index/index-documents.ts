// The documents that store the list of conversations on relays.
import { APP_ID } from '#src/core/config/build-config.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { list, number, object, parseJsonObject, text, valueOf, where } from '#src/core/shapes.ts';
import { jsonBytes, MAX_DOCUMENT_BYTES } from '#src/accounts/settings/documents/document-size.ts';
import { APP_DATA_KIND, dTagOf } from '#src/accounts/settings/keys/settings-root.ts';
import {
  DM_INDEX_BUCKETS,
  DM_INDEX_ENTRY,
  type DmIndexEntry,
  dmIndexBucketOf,
  mergeDmIndexEntries,
} from './index-entries.ts';

export interface DmIndexBucketDoc {
  readonly version: 2;
  readonly bucket: number;
  readonly records: readonly DmIndexEntry[];
}

/** Older builds had one per device, signed by the account. */
export interface LegacyDmIndexDoc {
  readonly deviceId: string;
  readonly bucket: number;
  readonly records: readonly DmIndexEntry[];
}

const MAX_RECORDS = 400;
/** Higher than today's limit, because older builds wrote larger documents. */
const MAX_READ_BYTES = 65_536;
/** The maximal length of an encrypted document. */
export const MAX_CONTENT_LENGTH = 98_304;

const LEGACY_TAG = 'sarvik-dm-conversations';
const LEGACY_PREFIX = `${APP_ID}/dm-conversations/`;
const LEGACY_EVENTS = 256;
const LEGACY_DOCS = 128;
const LEGACY_EDITIONS = 16;

const bytesOf = (json: string): number => new TextEncoder().encode(json).length;
const isBucket = (value: number): boolean => Number.isInteger(value) && value >= 0 && value < DM_INDEX_BUCKETS;

const RECORDS = where(list(DM_INDEX_ENTRY), ({ length }) => length <= MAX_RECORDS);
const BUCKET_DOC = object({ version: where(number, (version) => version === 2), bucket: number, records: RECORDS });
const LEGACY_DOC = object({
  version: where(number, (version) => version === 1),
  deviceId: where(text, (id) => /^[\w-]{8,64}$/.test(id)),
  bucket: where(number, isBucket),
  records: RECORDS,
});

/** The entries of one bucket, without the oldest ones if there are too many. */
export function buildDmIndexBucket(bucket: number, entries: readonly DmIndexEntry[]): DmIndexBucketDoc {
  if (!isBucket(bucket)) throw new Error('Invalid DM index bucket');
  const records = mergeDmIndexEntries([entries.filter(({ key }) => dmIndexBucketOf(key) === bucket)], MAX_RECORDS);
  while (records.length > 0 && jsonBytes({ version: 2, bucket, records }) > MAX_DOCUMENT_BYTES) records.pop();
  return { version: 2, bucket, records };
}

export function parseDmIndexBucket(json: string, bucket: number): DmIndexBucketDoc | undefined {
  const doc = bytesOf(json) <= MAX_READ_BYTES ? valueOf(BUCKET_DOC, parseJsonObject(json)) : undefined;
  const isSound = doc?.bucket === bucket && areIn(bucket, doc.records);
  return isSound ? { version: 2, bucket, records: mergeDmIndexEntries([doc.records], MAX_RECORDS) } : undefined;
}

export function parseLegacyDmIndexDocument(json: string): LegacyDmIndexDoc | undefined {
  const doc = bytesOf(json) <= MAX_READ_BYTES ? valueOf(LEGACY_DOC, parseJsonObject(json)) : undefined;
  if (!doc || !areIn(doc.bucket, doc.records)) return undefined;
  return { deviceId: doc.deviceId, bucket: doc.bucket, records: mergeDmIndexEntries([doc.records], MAX_RECORDS) };
}

const areIn = (bucket: number, records: readonly DmIndexEntry[]): boolean =>
  records.every(({ key }) => dmIndexBucketOf(key) === bucket);

export const legacyDmIndexDTag = ({ bucket, deviceId }: Pick<LegacyDmIndexDoc, 'bucket' | 'deviceId'>): string =>
  `${LEGACY_PREFIX}${deviceId}/${bucket}`;

export const dmIndexFilter = (pubkey: string): NostrFilter => ({
  kinds: [APP_DATA_KIND],
  authors: [pubkey],
  '#t': [LEGACY_TAG],
  limit: LEGACY_DOCS,
});

/** Grouped by document, newest editions first. Limited, because each one needs a request to the account's signer. */
export function selectLegacyDmIndexEvents<Event extends Rumor>(events: readonly Event[], pubkey: string): Event[][] {
  const own = [...new Map(events.map((event) => [event.id, event])).values()].filter(
    ({ content, kind, pubkey: author, tags }) =>
      kind === APP_DATA_KIND &&
      author === pubkey &&
      content.length <= MAX_CONTENT_LENGTH &&
      tags.some(([name, value]) => name === 't' && value === LEGACY_TAG),
  );
  const groups = new Map<string, Event[]>();
  let count = 0;
  for (const event of own.toSorted(newerFirst)) {
    const d = dTagOf(event) ?? '';
    const group = groups.get(d) ?? [];
    const isFull = groups.has(d) ? group.length >= LEGACY_EDITIONS : groups.size >= LEGACY_DOCS;
    if (isFull || count >= LEGACY_EVENTS || !isLegacyDTag(d)) continue;
    groups.set(d, [...group, event]);
    count++;
  }
  return [...groups.values()];
}

const isLegacyDTag = (d: string): boolean =>
  d.startsWith(LEGACY_PREFIX) && /^[\w-]{8,64}\/[0-7]$/.test(d.slice(LEGACY_PREFIX.length));

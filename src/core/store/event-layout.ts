// The layout of a tenant's event database.
import type { Rumor } from '../contracts/events.ts';
import { openDatabase } from './idb.ts';

export const EVENTS = 'events';
export const BY_TAG = 'by-tag';
export const BY_AUTHOR = 'by-author';
export const BY_KIND = 'by-kind';
export const BY_TIME = 'by-time';

/** Search terms are indexed like tags with this name. Real tags with this name aren't indexed. */
export const TERM_TAG = '~';

export interface EventRecord extends Rumor {
  /** Always empty: the device stores no signatures. */
  readonly sig: '';
  readonly tagKeys: readonly (readonly [name: string, value: string, createdAt: number])[];
}

export const openEventDatabase = (name: string): Promise<IDBDatabase> =>
  openDatabase(name, 1, (db) => {
    if (db.objectStoreNames.contains(EVENTS)) return;
    const events = db.createObjectStore(EVENTS, { keyPath: 'id' });
    events.createIndex(BY_TAG, 'tagKeys', { multiEntry: true });
    events.createIndex(BY_AUTHOR, ['pubkey', 'kind', 'created_at']);
    events.createIndex(BY_KIND, ['kind', 'created_at']);
    events.createIndex(BY_TIME, 'created_at');
  });

/** Long values are content, not something to look up. */
export const isIndexedTag = (name: string | undefined, value: string | undefined): boolean =>
  !!name && name !== TERM_TAG && name.length <= 20 && !!value && value.length < 200;

const defaultIndexTags = ({ tags }: Rumor): string[][] => tags.filter(([name, value]) => isIndexedTag(name, value));

export function toEventRecord(event: Rumor, terms: readonly string[] = []): EventRecord {
  const { id, pubkey, created_at, kind, tags, content } = event;
  const tagKeys = defaultIndexTags(event).map(([name = '', value = '']) => [name, value, created_at] as const);
  for (const term of terms) tagKeys.push([TERM_TAG, term, created_at]);
  return { id, pubkey, created_at, kind, tags, content, sig: '', tagKeys };
}

export const termsOf = ({ tagKeys }: EventRecord): string[] =>
  tagKeys.filter(([name]) => name === TERM_TAG).map(([, term]) => term);

export const toRumor = ({ id, pubkey, created_at, kind, tags, content }: Rumor): Rumor => ({
  id,
  pubkey,
  created_at,
  kind,
  tags,
  content,
});

/** Newest first; on equal timestamps the lower id first. */
export const newestFirst = (a: Rumor, b: Rumor): number =>
  b.created_at - a.created_at || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);

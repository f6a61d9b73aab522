// The list of conversations on this device, merged from its own messages and from the account's other devices.
import { useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DM_INDEX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/listeners.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { buildDmIndexBucket, type DmIndexBucketDoc } from './index-documents.ts';
import { DM_INDEX_BUCKETS, type DmIndexEntry, mergeDmIndexEntries } from './index-entries.ts';

type Entries = readonly DmIndexEntry[];

/** By account. */
const indexes = new KvPrefixMap<Entries>({ prefix: DM_INDEX_PREFIX });
const bucketChanges = new Listeners<[pubkey: Pubkey, buckets: readonly number[]]>();
const NONE: Entries = [];

/** Adds entries found on this device. Resolves to whether the other devices need an update. */
export async function ingestDmConversationIndex(pubkey: Pubkey, entries: Entries): Promise<boolean> {
  const before = await readDmIndexBuckets(pubkey);
  await mergeDmConversationIndex(pubkey, [entries]);
  const after = await readDmIndexBuckets(pubkey);
  const changed = after.flatMap(({ bucket, records }) =>
    isSame(records, before[bucket]?.records ?? NONE) ? [] : [bucket],
  );
  if (changed.length > 0) bucketChanges.notify(pubkey, changed);
  return changed.length > 0;
}

/** Adds entries from other devices. */
export async function mergeDmConversationIndex(pubkey: Pubkey, lists: readonly Entries[]): Promise<void> {
  await indexes.ready();
  const merge = (known: Entries = NONE) => {
    const merged = mergeDmIndexEntries([known, ...lists]);
    return isSame(merged, known) ? known : merged;
  };
  const known = indexes.get(pubkey) ?? NONE;
  if (merge(known) !== known) await indexes.update(pubkey, merge);
}

/** The content that each document should have. */
export async function readDmIndexBuckets(pubkey: Pubkey): Promise<DmIndexBucketDoc[]> {
  await indexes.ready();
  const entries = mergeDmIndexEntries([indexes.get(pubkey) ?? NONE]);
  return Array.from({ length: DM_INDEX_BUCKETS }, (_, bucket) => buildDmIndexBucket(bucket, entries));
}

/** Notifies when this device has added entries. */
export const onDmIndexBucketsChanged = (listener: (pubkey: Pubkey, buckets: readonly number[]) => void): Release =>
  bucketChanges.subscribe(listener);

/** Newest first; empty until loaded from the device. */
export function useDmIndexEntries(): Entries {
  const pubkey = useCurrentUser().user?.pubkey;
  return useSyncExternalStore(subscribe, () => (pubkey ? indexes.get(pubkey) : undefined) ?? NONE);
}

/** Whether the entries have been loaded. */
export const useDmIndexWarmed = (): boolean => useSyncExternalStore(subscribe, () => indexes.warmed);

function subscribe(listener: () => void): Release {
  void indexes.ready();
  return indexes.subscribe(listener);
}

export const isSame = (a: Entries, b: Entries): boolean => JSON.stringify(a) === JSON.stringify(b);

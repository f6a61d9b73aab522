// Stores the applications that this device has sent, so that they are known immediately, even if relays lose the
// applicant's copy. They are in the device database, which a logout deletes. What was in local storage stays on the disk.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { localKeys, readLocal, writeLocal } from '#src/core/local-storage.ts';
import { SENT_APPLICATIONS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { FORMER_SENT_APPLICATIONS_PREFIX } from '#src/core/names/storage-keys.ts';
import { list, number, object, optional, text, valueOf, where } from '#src/core/shapes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import type { OpenedRecord } from './types.ts';

const MAX_KEPT = 10;

/** By account. */
const applications = new KvPrefixMap<readonly OpenedRecord[]>({ prefix: SENT_APPLICATIONS_PREFIX });

/** Await this before the first read. Also adopts the applications that older builds have stored. */
export async function sentApplicationsReady(): Promise<void> {
  await applications.ready();
  for (const key of localKeys(FORMER_SENT_APPLICATIONS_PREFIX)) {
    const me = key.slice(FORMER_SENT_APPLICATIONS_PREFIX.length) as Pubkey;
    keepSentApplications(me, readFormer(me, readLocal(key)));
    writeLocal(key, null);
  }
}

function readFormer(me: Pubkey, stored: string | null): readonly OpenedRecord[] {
  try {
    const own = where(text, (sender) => sender === me);
    const records = list(object({ sender: own, d: text, content: text, createdAt: number, reader: optional(text) }));
    return (valueOf(records, JSON.parse(stored ?? '[]')) ?? []) as OpenedRecord[];
  } catch {
    return []; // Damaged. The relays have the rest.
  }
}

export const readSentApplications = (me: Pubkey): readonly OpenedRecord[] => applications.get(me) ?? [];

export function keepSentApplications(me: Pubkey, records: readonly OpenedRecord[]): void {
  const kept = readSentApplications(me);
  const find = (among: readonly OpenedRecord[], { createdAt, d }: OpenedRecord) =>
    among.find((each) => each.d === d && each.createdAt === createdAt);
  const added = records.filter((record) => {
    const known = find(kept, record);
    // The applicant's own copy doesn't say to which form it was sent.
    const isElsewhere = record.reader !== me && record.reader !== known?.reader;
    return record.sender === me && (!known || isElsewhere);
  });
  if (added.length === 0) return;
  const others = kept.filter((record) => !find(added, record));
  const newest = [...others, ...added].sort((a, b) => a.createdAt - b.createdAt).slice(-MAX_KEPT);
  applications.set(me, newest);
}

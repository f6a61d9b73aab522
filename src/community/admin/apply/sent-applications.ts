// Stores the applications that this device has sent, so that they are known immediately, even if relays lose the
// applicant's copy.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { sentApplicationsKey } from '#src/core/names/storage-keys.ts';
import { list, number, object, optional, text, valueOf, where } from '#src/core/shapes.ts';
import type { OpenedRecord } from './types.ts';

const MAX_KEPT = 10;

export function readSentApplications(me: Pubkey): readonly OpenedRecord[] {
  try {
    const own = where(text, (sender) => sender === me);
    const records = list(object({ sender: own, d: text, content: text, createdAt: number, reader: optional(text) }));
    return (valueOf(records, JSON.parse(readLocal(sentApplicationsKey(me)) ?? '[]')) ?? []) as OpenedRecord[];
  } catch {
    return []; // Damaged. The relays have the rest.
  }
}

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
  writeLocal(sentApplicationsKey(me), JSON.stringify(newest));
}

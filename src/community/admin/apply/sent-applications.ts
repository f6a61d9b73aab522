// What this device has sent is known here at once, whatever the relays do with the copy for the applicant.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { sentApplicationsKey } from '#src/core/names/storage-keys.ts';
import { list, number, object, text, valueOf, where } from '#src/core/shapes.ts';
import type { OpenedRecord } from './types.ts';

const MAX_KEPT = 10;

export function readSentApplications(me: Pubkey): readonly OpenedRecord[] {
  try {
    const own = where(text, (sender) => sender === me);
    const records = list(object({ sender: own, d: text, content: text, createdAt: number }));
    return (valueOf(records, JSON.parse(readLocal(sentApplicationsKey(me)) ?? '[]')) ?? []) as OpenedRecord[];
  } catch {
    return []; // Damaged. The relays have the rest.
  }
}

export function keepSentApplications(me: Pubkey, records: readonly OpenedRecord[]): void {
  const kept = readSentApplications(me);
  const isKnown = ({ createdAt, d }: OpenedRecord) => kept.some((each) => each.d === d && each.createdAt === createdAt);
  const added = records.filter((record) => record.sender === me && !isKnown(record));
  if (added.length === 0) return;
  const newest = [...kept, ...added].sort((a, b) => a.createdAt - b.createdAt).slice(-MAX_KEPT);
  writeLocal(sentApplicationsKey(me), JSON.stringify(newest));
}

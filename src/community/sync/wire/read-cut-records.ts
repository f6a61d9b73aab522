// Banning somebody from a private community ends with new keys. Should the program end first, this says what is owed.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { READ_CUTS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

export interface ReadCutRecord {
  /** Members who must not get the new keys. */
  readonly targets: readonly string[];
  readonly keep: readonly string[];
  /** Whoever banned them wanted new keys although others have live invite links. */
  readonly isForced: boolean;
}

const records = new KvPrefixMap<Partial<Record<keyof ReadCutRecord, unknown>>>({ prefix: READ_CUTS_PREFIX });

export const readCutPendingReady = (): Promise<void> => records.ready();

export function getReadCutPending(self: Pubkey, communityId: CommunityId): ReadCutRecord | undefined {
  const { isForced, keep, targets } = records.get(recordId(self, communityId)) ?? {};
  if (!Array.isArray(keep) || !Array.isArray(targets)) return undefined;
  const record = { targets: targets.filter(isText), keep: keep.filter(isText), isForced: isForced === true };
  return record.targets.length > 0 ? record : undefined;
}

export async function addReadCutPending(
  self: Pubkey,
  communityId: CommunityId,
  target: Pubkey,
  keepList: readonly Pubkey[],
  isForced = false,
): Promise<void> {
  await records.ready();
  const pending = getReadCutPending(self, communityId);
  const targets = new Set([...(pending?.targets ?? []), target]);
  const keep = keepList.filter((member) => !targets.has(member));
  const record = { targets: [...targets], keep, isForced: isForced || pending?.isForced === true };
  records.set(recordId(self, communityId), record);
}

/** These are locked out. Who was banned meanwhile is still to be. */
export function noteReadCut(self: Pubkey, communityId: CommunityId, done: readonly string[]): void {
  const pending = getReadCutPending(self, communityId);
  const targets = pending?.targets.filter((target) => !done.includes(target)) ?? [];
  if (targets.length === 0) clearReadCutPending(self, communityId);
  else records.set(recordId(self, communityId), { ...pending, targets });
}

export const clearReadCutPending = (self: Pubkey, communityId: CommunityId): void =>
  records.delete(recordId(self, communityId));

const recordId = (self: Pubkey, communityId: CommunityId): string => `${self}:${communityId}`;
const isText = (value: unknown): value is string => typeof value === 'string';

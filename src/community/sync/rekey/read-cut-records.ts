// Records unfinished bans. A ban has several steps, and in a private community it ends with new keys. If the tab closes
// before that, another one can finish it.
import { deviceMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { READ_CUTS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

export interface ReadCutRecord {
  /** Members who must not get the new keys. */
  readonly targets: readonly Pubkey[];
  /** Targets who aren't on the ban list yet. */
  readonly unlisted: readonly Pubkey[];
  /** Targets whose roles still have to be removed. */
  readonly holders: readonly Pubkey[];
  readonly keep: readonly Pubkey[];
  /** Whether `keep` is final, so that newer members don't get the new keys. */
  readonly isSettled: boolean;
  /** Whether the keys are to be changed although others have live invite links. */
  readonly isForced: boolean;
}

type Stored = Partial<Record<keyof ReadCutRecord | 'notedMs', unknown>>;

/**
 * After this time, the device no longer adds anyone to the ban list: others may have discussed the ban in the meantime.
 */
const LISTING_MS = 86_400_000;

const records = new KvPrefixMap<Stored>({ prefix: READ_CUTS_PREFIX });

export const readCutPendingReady = (): Promise<void> => records.ready();
export const subscribeReadCuts = records.subscribe.bind(records);

export const getReadCutPending = (self: Pubkey, communityId: CommunityId): ReadCutRecord | undefined =>
  parseRecord(records.get(recordId(self, communityId)));

/** Loads it again first, because another tab may have continued. */
export async function latestReadCut(self: Pubkey, communityId: CommunityId): Promise<ReadCutRecord | undefined> {
  await records.ready();
  return parseRecord(await records.latest(recordId(self, communityId)));
}

/** All unfinished bans of the account, by community. */
export async function listReadCuts(self: Pubkey): Promise<(readonly [CommunityId, ReadCutRecord])[]> {
  await records.ready();
  return records.ids().flatMap((id) => {
    const [account, communityId] = id.split(':') as [Pubkey, CommunityId];
    const record = account === self ? getReadCutPending(self, communityId) : undefined;
    return record ? [[communityId, record] as const] : [];
  });
}

/** Resolves when it has been stored. */
export const addReadCutPending = (
  self: Pubkey,
  communityId: CommunityId,
  { holders, isForced, keep, targets }: Omit<ReadCutRecord, 'isSettled' | 'unlisted'>,
): Promise<void> =>
  records.update(recordId(self, communityId), (stored) => {
    const pending = parseRecord(stored);
    const all = union(pending?.targets, targets);
    const isSettled = pending?.isSettled === true;
    return {
      targets: all,
      unlisted: union(pending?.unlisted, targets),
      holders: union(pending?.holders, holders),
      keep: without(isSettled ? pending.keep : keep, all),
      isSettled,
      isForced: isForced || pending?.isForced === true,
      notedMs: deviceMs(),
    };
  });

/** Call this when a ban becomes known: exactly the current members stay in the community. */
export const settleWhoStays = (self: Pubkey, communityId: CommunityId, members: Iterable<Pubkey>): Promise<void> =>
  change(self, communityId, (pending) => {
    if (pending.isSettled) return pending;
    return { ...pending, keep: without(union(pending.keep, [...members]), pending.targets), isSettled: true };
  });

/** Records that these members are on the ban list or have lost their roles. */
export const noteBanStep = (
  self: Pubkey,
  communityId: CommunityId,
  step: 'unlisted' | 'holders',
  done: readonly Pubkey[],
): Promise<void> => change(self, communityId, (pending) => ({ ...pending, [step]: without(pending[step], done) }));

/** Records that these members are locked out or weren't banned after all. Targets added since stay recorded. */
export const noteReadCut = (self: Pubkey, communityId: CommunityId, done: readonly Pubkey[]): Promise<void> =>
  change(self, communityId, ({ holders, targets, unlisted, ...pending }) => ({
    ...pending,
    targets: without(targets, done),
    unlisted: without(unlisted, done),
    holders: without(holders, done),
  }));

export const clearReadCutPending = (self: Pubkey, communityId: CommunityId): void =>
  records.delete(recordId(self, communityId));

/** A record without targets is deleted. */
const change = (
  self: Pubkey,
  communityId: CommunityId,
  edit: (pending: ReadCutRecord) => ReadCutRecord,
): Promise<void> =>
  records.update(recordId(self, communityId), (stored) => {
    const pending = parseRecord(stored);
    const next = pending && edit(pending);
    return next && next.targets.length > 0 ? { ...stored, ...next } : undefined;
  });

function parseRecord(stored: Stored = {}): ReadCutRecord | undefined {
  const { holders, isForced, isSettled, keep, notedMs, targets, unlisted } = stored;
  if (!Array.isArray(keep) || !Array.isArray(targets)) return undefined;
  const isRecent = typeof notedMs === 'number' && Math.abs(deviceMs() - notedMs) < LISTING_MS;
  const record = {
    targets: targets.filter(isText),
    unlisted: isRecent ? textsOf(unlisted) : [],
    holders: textsOf(holders),
    keep: keep.filter(isText),
    isSettled: isSettled === true,
    isForced: isForced === true,
  };
  return record.targets.length > 0 ? record : undefined;
}

const recordId = (self: Pubkey, communityId: CommunityId): string => `${self}:${communityId}`;
const isText = (value: unknown): value is Pubkey => typeof value === 'string';
const textsOf = (value: unknown): Pubkey[] => (Array.isArray(value) ? value.filter(isText) : []);
const union = (known: readonly Pubkey[] = [], added: readonly Pubkey[]): Pubkey[] => [...new Set([...known, ...added])];
const without = (members: readonly Pubkey[], done: readonly Pubkey[]): Pubkey[] =>
  members.filter((member) => !done.includes(member));

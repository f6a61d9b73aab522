// The last readable edition of an account's group list, for the next start of this device and for the relay pool.
import type { Rumor } from '#src/core/contracts/events.ts';
import { groupListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { useFolded } from '../own/use-folded.ts';
import type { GroupList, GroupRef } from './group-list.ts';

export interface GroupListCopy extends GroupList {
  readonly event: Rumor;
}

const NO_SERVERS: readonly string[] = [];
const NO_GROUPS: readonly GroupRef[] = [];

export const readCachedGroupList = (pubkey: string): Promise<GroupListCopy | undefined> =>
  readFolded<GroupListCopy>(groupListCacheKey(pubkey));

/** Never rejects: if storing fails, the list is read from the relays again. */
export const saveGroupListCopy = (pubkey: string, { event, groups, servers }: GroupListCopy): Promise<void> =>
  writeFolded(groupListCacheKey(pubkey), { event, groups, servers });

/** The servers in the device's copy, available before any relay is connected. */
export const useCachedGroupListServers = (pubkey: string | undefined): readonly string[] =>
  useFolded<GroupListCopy>(pubkey && groupListCacheKey(pubkey))?.servers ?? NO_SERVERS;

/** The groups in the device's copy, for code that has no reason to request the list from relays. */
export const useCachedGroups = (pubkey: string | undefined): readonly GroupRef[] =>
  useFolded<GroupListCopy>(pubkey && groupListCacheKey(pubkey))?.groups ?? NO_GROUPS;

import { groupListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { useFolded } from '../own/use-folded.ts';
import type { GroupListCopy } from './group-list-copy.ts';
import { namesServer } from './group-list.ts';

/** Whether the device's copy of the account's group list names the server; `undefined` until it has been read. */
export function useIsListedServer(pubkey: string | undefined, url: string): boolean | undefined {
  const copy = useFolded<GroupListCopy>(pubkey && groupListCacheKey(pubkey));
  if (!pubkey) return false;
  return copy === undefined ? undefined : copy !== null && namesServer(copy, url);
}

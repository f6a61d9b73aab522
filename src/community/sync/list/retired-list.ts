// Earlier builds stored the whole list in one event. It is migrated once and never written again.
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { retiredListRescuedName } from '#src/core/names/kv-prefixes.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { type ListPool, queryEachRelay } from '#src/core/relay/query-each-relay.ts';
import { parseCommunityList } from './parse-list.ts';
import type { CommunityList } from './types.ts';

export const RETIRED_COMMUNITY_LIST_KIND = 13_302;

export interface RescuedList {
  readonly list?: CommunityList;
  /** Call this when the migrated entries have been saved, so that the old list isn't read again. */
  readonly settle: () => Promise<void>;
}

export const isRetiredListRescued = async (pubkey: Pubkey): Promise<boolean> =>
  Boolean(await readFolded(retiredListRescuedName(pubkey)));

/** Resolves to an empty result if there is nothing to migrate. After an error, a later sync tries again. */
export async function rescueRetiredList(
  pool: ListPool,
  user: SignedInUser,
  relays: readonly string[],
  signal?: AbortSignal,
): Promise<RescuedList> {
  const flag = retiredListRescuedName(user.pubkey);
  const later: RescuedList = { settle: async () => {} };
  if (await isRetiredListRescued(user.pubkey)) return later;
  try {
    const { complete, list } = await readRetiredCommunityList(pool, user, relays, signal);
    return complete ? { list, settle: () => writeFolded(flag, true) } : { ...later, list };
  } catch (error) {
    syncLog('list2', `retired-list rescue failed (${(error as Error).message}); retrying on a later sync`);
    return later;
  }
}

/**
 * The result is complete if all relays used by earlier builds have answered. Rejects if the list can't be decrypted.
 */
async function readRetiredCommunityList(
  pool: ListPool,
  { pubkey, signer }: SignedInUser,
  relays: readonly string[],
  signal?: AbortSignal,
): Promise<{ readonly complete: boolean; readonly list?: CommunityList }> {
  if (!signer.nip44) return { complete: false };
  const filter = { kinds: [RETIRED_COMMUNITY_LIST_KIND], authors: [pubkey], limit: 1 };
  const { answered, events } = await queryEachRelay(pool, [...relays, ...DEFAULT_COMMUNITY_RELAYS], [filter], signal);
  const complete = DEFAULT_COMMUNITY_RELAYS.every((url) => answered.includes(url));
  const [newest] = events.toSorted(newerFirst);
  if (!newest?.content) return { complete };
  const list = parseCommunityList(parseJsonObject(await signer.nip44.decrypt(pubkey, newest.content)));
  if (!list) throw new Error('it holds no list');
  return { complete, list };
}

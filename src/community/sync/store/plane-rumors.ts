// Reads the stored rumors of a community's other streams: control editions, guestbook and key rotations.
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { GUESTBOOK_MEMBERSHIP_KIND, STREAM_TABLE } from '#src/community/protocol/kinds.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { communityStore, toPlainRumor } from './community-store.ts';
import { readKeptPlane } from './kept-planes.ts';
import { withoutExpired } from './query-channel-rumors.ts';
import { readOnceARevision } from './store-revision.ts';

export type Plane = keyof typeof STREAM_TABLE;

interface PlaneOptions extends QueryOptions {
  readonly limit?: number;
  /**
   * Also includes rumors stored by another tab that hasn't announced them yet, because it may have been closed right
   * after storing them.
   */
  readonly isNewest?: boolean;
}

/** Includes expired rumors. The returned array is shared and must not be modified. */
export async function loadPlaneRumors(
  communityIdHex: CommunityId,
  plane: Plane,
  { isNewest = false, limit, signal }: PlaneOptions = {},
): Promise<readonly PlainRumor[]> {
  const store = communityStore(communityIdHex);
  const kinds = STREAM_TABLE[plane].kinds;
  const filter = limit === undefined ? { kinds } : { kinds, limit };
  const readAll = async () => (await store.query([filter])).map(toPlainRumor);
  const count = async () => (await store.count([filter])).count;
  const isShared = limit === undefined && plane !== 'rekey';
  const readNews = () => readKeptPlane(communityIdHex, plane, { count, isNewest, readAll });
  const readShared = () => (isNewest ? readNews() : readOnceARevision(communityIdHex, plane, readNews));
  const rumors = await (isShared ? readShared() : readAll());
  signal?.throwIfAborted();
  return rumors;
}

/** This member's own joins and leaves. */
export const loadOwnEntries = async (communityIdHex: CommunityId, member: Pubkey): Promise<PlainRumor[]> =>
  (await communityStore(communityIdHex).query([{ kinds: [GUESTBOOK_MEMBERSHIP_KIND], authors: [member] }])).map(
    toPlainRumor,
  );

/** Stored rumors of any kind. */
export async function queryRumorsByIds(
  communityIdHex: CommunityId,
  ids: Iterable<EventId>,
  options?: QueryOptions,
): Promise<PlainRumor[]> {
  const wanted = [...new Set(ids)].filter(Boolean);
  if (wanted.length === 0) return [];
  return withoutExpired(await communityStore(communityIdHex).query([{ ids: wanted }], options)).map(toPlainRumor);
}

// What this device has stored of a community's planes: its control editions, its guestbook and its key rotations.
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
  /** Also what another tab has stored without telling of it yet. One that is closed right then never does. */
  readonly isNewest?: boolean;
}

/** Everything stored, also what has expired. Callers share the list and must not change it. */
export async function loadPlaneRumors(
  communityIdHex: CommunityId,
  plane: Plane,
  { isNewest = false, limit, signal }: PlaneOptions = {},
): Promise<readonly PlainRumor[]> {
  const store = communityStore(communityIdHex);
  const kinds = STREAM_TABLE[plane].kinds;
  const filter = limit === undefined ? { kinds } : { kinds, limit };
  const read = async () => (await store.query([filter])).map(toPlainRumor);
  const count = async () => (await store.count([filter])).count;
  const isShared = limit === undefined && plane !== 'rekey';
  const readNews = () => readKeptPlane(communityIdHex, plane, count, read);
  const readShared = () => (isNewest ? readNews() : readOnceARevision(communityIdHex, plane, readNews));
  const rumors = await (isShared ? readShared() : read());
  signal?.throwIfAborted();
  return rumors;
}

/** When this member has joined and left, in the member's own words. */
export const loadOwnEntries = async (communityIdHex: CommunityId, member: Pubkey): Promise<PlainRumor[]> =>
  (await communityStore(communityIdHex).query([{ kinds: [GUESTBOOK_MEMBERSHIP_KIND], authors: [member] }])).map(
    toPlainRumor,
  );

/** Rumors of any kind that this device has. */
export async function queryRumorsByIds(
  communityIdHex: CommunityId,
  ids: Iterable<EventId>,
  options?: QueryOptions,
): Promise<PlainRumor[]> {
  const wanted = [...new Set(ids)].filter(Boolean);
  if (wanted.length === 0) return [];
  return withoutExpired(await communityStore(communityIdHex).query([{ ids: wanted }], options)).map(toPlainRumor);
}

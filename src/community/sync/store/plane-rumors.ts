// What this device has stored of a community's planes: its control editions, its guestbook and its key rotations.
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { REKEY_KIND, STREAM_TABLE } from '#src/community/protocol/kinds.ts';
import type { Epoch, Hex64, PlainRumor } from '#src/community/protocol/types.ts';
import { communityStore, toPlainRumor } from './community-store.ts';
import { withoutExpired } from './query-channel-rumors.ts';
import { readOnceARevision } from './store-revision.ts';

export type Plane = keyof typeof STREAM_TABLE;

/** Everything stored, also what has expired. Callers share the list and must not change it. */
export async function loadPlaneRumors(
  communityIdHex: CommunityId,
  plane: Plane,
  { limit, signal }: QueryOptions & { readonly limit?: number } = {},
): Promise<readonly PlainRumor[]> {
  const read = async () => {
    const kinds = STREAM_TABLE[plane].kinds;
    const filter = limit === undefined ? { kinds } : { kinds, limit };
    return (await communityStore(communityIdHex).query([filter])).map(toPlainRumor);
  };
  const isShared = limit === undefined && plane !== 'rekey';
  const rumors = await (isShared ? readOnceARevision(communityIdHex, plane, read) : read());
  signal?.throwIfAborted();
  return rumors;
}

/** The rotations that lead to these epochs of these scopes. */
export async function loadRekeyRumorsFor(
  communityIdHex: CommunityId,
  wanted: readonly { readonly scopeIdHex: Hex64; readonly newEpoch: Epoch }[],
  options?: QueryOptions,
): Promise<PlainRumor[]> {
  if (wanted.length === 0) return [];
  const nameOf = (scope: string, epoch: Epoch) => `${scope.toLowerCase()}:${epoch}`;
  const names = new Set(wanted.map(({ scopeIdHex, newEpoch }) => nameOf(scopeIdHex, newEpoch)));
  const scopes = [...new Set(wanted.map(({ scopeIdHex }) => scopeIdHex.toLowerCase()))];
  const rumors = await communityStore(communityIdHex).query([{ kinds: [REKEY_KIND], '#scope': scopes }], options);
  return rumors
    .filter(({ tags }) => {
      const epoch = tagValue(tags, 'newepoch') ?? '';
      return /^\d+$/.test(epoch) && names.has(nameOf(tagValue(tags, 'scope') ?? '', BigInt(epoch)));
    })
    .map(toPlainRumor);
}

/** Keys and read access that members have handed to others, by what they are for. */
export async function loadDeliveryRumors(
  communityIdHex: CommunityId,
  scopes: readonly Hex64[],
  options?: QueryOptions,
): Promise<PlainRumor[]> {
  const rumors = await communityStore(communityIdHex).query([{ kinds: [REKEY_KIND], '#scope': [...scopes] }], options);
  return rumors.filter(({ tags }) => tagValue(tags, 'delivery') !== undefined).map(toPlainRumor);
}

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

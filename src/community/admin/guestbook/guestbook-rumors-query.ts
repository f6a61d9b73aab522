// The rumors of a guestbook in the query cache: from the device's store, and from what relays bring.
import type { QueryClient } from '@tanstack/react-query';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { guestbookQueryKey } from '#src/core/names/query-keys.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { lazyModule } from '#src/core/waves.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { mergeByRumorId } from '#src/community/sync/control/planes/merge-by-rumor-id.ts';
import { watchStoredPlanes } from '#src/community/sync/control/watch-stored-planes.ts';
import { fillGuestbookAddresses } from '#src/community/sync/store/guestbook-addresses.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { setPlaneMark } from './plane-marks.ts';

type Rumors = readonly PlainRumor[];

/** Who is here can wait until the first messages stand. */
const loadReading = lazyModule('following', () => import('#src/community/sync/control/planes/read-planes.ts'));

/** What the device has of a guestbook, with what its relays have added, under one root. */
export const guestbookKeyOf = (community: Community | undefined) =>
  [...guestbookQueryKey(community?.idHex ?? null), community ? rootNameOf(community) : ''] as const;

/** What the device has, at once. What the relays add follows in the cache. */
export async function readGuestbookRumors(
  queryClient: QueryClient,
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
): Promise<Rumors> {
  const stored = await loadStoredGuestbook(community);
  loadReading()
    .then(({ readGuestbookPlane }) =>
      readGuestbookPlane(pool, community, {
        maxAgeMs: 0,
        onFresh: (rumors) => void addRumors(queryClient, community, rumors),
        onWalked: () => setPlaneMark(community, 'walked'),
      }),
    )
    .catch(() => {}); // The next reading asks again.
  return joinRumors(queryClient.getQueryData<Rumors>(guestbookKeyOf(community)), stored);
}

/** Reads the store again whenever something has written to it. */
export function watchGuestbookRumors(queryClient: QueryClient, community: Community): Release {
  watchStoredPlanes(community.idHex);
  return subscribeWireScopes((scopes) => {
    if (!scopes.has(communityGuestbookScope(community.idHex))) return;
    loadStoredGuestbook(community)
      .then((stored) =>
        queryClient.setQueryData<Rumors>(guestbookKeyOf(community), (known) => {
          const joined = joinRumors(known, stored);
          // Several screens listen, and one of them is enough.
          return joined === known ? undefined : joined;
        }),
      )
      .catch(() => {}); // What the screen shows stays.
  });
}

/** With the address that each was read from: what is written in an older guestbook can count for less. */
export const loadStoredGuestbook = async (community: Community): Promise<Rumors> =>
  fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));

async function addRumors(queryClient: QueryClient, community: Community, added: Rumors): Promise<void> {
  if (added.length === 0) return;
  // An entry that was carried over stands in several guestbooks, and the newest counts wherever it was read last.
  const unplaced = added.map((rumor): PlainRumor => ({ ...rumor, streamPk: undefined }));
  const placed = await fillGuestbookAddresses(community, unplaced);
  queryClient.setQueryData<Rumors>(guestbookKeyOf(community), (known) => joinRumors(known, placed));
}

/**
 * The same list comes back when there is nothing new, and the other one when it has all there is: what has been folded of
 * either is not folded again.
 */
function joinRumors(known: Rumors | undefined, added: Rumors): Rumors {
  if (!known || known === added) return added;
  const newCount = added.length - known.length;
  if (newCount >= 0) {
    // The store gives back what it has given before, with the new ones in front.
    if (known.every((rumor, at) => rumor === added[at + newCount])) return added;
    const ids = new Set<string>(added.map(({ rumorId }) => rumorId));
    if (known.every(({ rumorId }) => ids.has(rumorId))) return added;
  }
  const addresses = new Map<string, string>(known.map(({ rumorId, streamPk }) => [rumorId, streamPk ?? '']));
  const isNew = ({ rumorId, streamPk }: PlainRumor) => addresses.get(rumorId) !== (streamPk ?? '');
  return added.some(isNew) ? mergeByRumorId(known, added) : known;
}

// Keeps the rumors of a guestbook in the query cache, from both the device's store and the relays.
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

/** The member list can wait until the first messages are shown. */
const loadReading = lazyModule('following', () => import('#src/community/sync/control/planes/read-planes.ts'));

/** Query key for a guestbook under one root. */
export const guestbookKeyOf = (community: Community | undefined) =>
  [...guestbookQueryKey(community?.idHex ?? null), community ? rootNameOf(community) : ''] as const;

/** Resolves to the stored rumors immediately. Those from relays are added to the cache later. */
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
    .catch(() => {}); // The next read tries again.
  return joinRumors(queryClient.getQueryData<Rumors>(guestbookKeyOf(community)), stored);
}

/** Reloads the rumors whenever the store has changed. */
export function watchGuestbookRumors(queryClient: QueryClient, community: Community): Release {
  watchStoredPlanes(community.idHex);
  return subscribeWireScopes((scopes) => {
    if (!scopes.has(communityGuestbookScope(community.idHex))) return;
    loadStoredGuestbook(community)
      .then((stored) =>
        queryClient.setQueryData<Rumors>(guestbookKeyOf(community), (known) => {
          const joined = joinRumors(known, stored);
          // Several screens subscribe, but only one needs to update the cache.
          return joined === known ? undefined : joined;
        }),
      )
      .catch(() => {}); // The screen keeps its current data.
  });
}

/** Fills in the address from which each rumor was read, because entries in older guestbooks can count for less. */
export const loadStoredGuestbook = async (community: Community): Promise<Rumors> =>
  fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));

async function addRumors(queryClient: QueryClient, community: Community, added: Rumors): Promise<void> {
  if (added.length === 0) return;
  const addressed = await fillGuestbookAddresses(community, added);
  queryClient.setQueryData<Rumors>(guestbookKeyOf(community), (known) => joinRumors(known, addressed));
}

/** Returns one of its arguments unchanged where possible, so that results memoised by identity stay valid. */
function joinRumors(known: Rumors | undefined, added: Rumors): Rumors {
  if (!known || known === added) return added;
  const newCount = added.length - known.length;
  if (newCount >= 0) {
    // The store returns the known rumors in the same order, with new ones in front.
    if (known.every((rumor, at) => rumor === added[at + newCount])) return added;
    const ids = new Set<string>(added.map(({ rumorId }) => rumorId));
    if (known.every(({ rumorId }) => ids.has(rumorId))) return added;
  }
  const addresses = new Map<string, string>(known.map(({ rumorId, streamPk }) => [rumorId, streamPk ?? '']));
  const isNew = ({ rumorId, streamPk }: PlainRumor) => addresses.get(rumorId) !== (streamPk ?? '');
  return added.some(isNew) ? mergeByRumorId(known, added) : known;
}

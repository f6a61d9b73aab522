import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { DiscoverBoost } from '#src/core/boosts.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import {
  BOOST_KIND,
  boostsByListing,
  buildBoostDeletion,
  buildBoostEvent,
  latestBoostsForListings,
} from './boost-events.ts';
import { type BoostEvents, fetchBoostsOf } from './directory/boost-reads.ts';
import type { DiscoverListing } from './listing-events.ts';
import { useDiscoverRelays } from './use-discover-relays.ts';
import { useListingPublish } from './use-listing-publish.ts';

const COMMUNITY_BOOSTS_KEY = ['discover', 'community-boosts'] as const;
const STALE_MS = 60_000;
const NONE: BoostEvents = [];

export interface CommunityBoosts {
  /** Boosts by members: one per member, oldest first. */
  readonly boosts: readonly DiscoverBoost[];
  /** The account's own boost. */
  readonly mine: DiscoverBoost | undefined;
  readonly isLoading: boolean;
  readonly boost: () => Promise<unknown>;
  readonly isBoosting: boolean;
  readonly unboost: () => Promise<unknown>;
  readonly isUnboosting: boolean;
}

/** The members who boost their community's listings. */
export function useCommunityBoosts(
  listings: readonly DiscoverListing[],
  members: readonly Pubkey[],
  { enabled = true }: { readonly enabled?: boolean } = {},
): CommunityBoosts {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const relays = useDiscoverRelays();
  const queryClient = useQueryClient();
  const publish = useListingPublish();
  const ids = [...new Set(listings.map(({ source }) => source.id))].toSorted();
  const queryKey = [...COMMUNITY_BOOSTS_KEY, relays, ids];
  const { data: events = NONE, isLoading } = useQuery({
    queryKey,
    queryFn: ({ signal }) => fetchBoostsOf(nostr, relays, ids, members, signal),
    enabled: enabled && relays.length > 0 && ids.length > 0,
    staleTime: STALE_MS,
    retry: 1,
  });
  const all = latestBoostsForListings(boostsByListing(events), ids);
  const change = {
    networkMode: 'always',
    // Shown immediately; then refetched from the relays.
    onSuccess: (event: NostrEvent | undefined) =>
      event && queryClient.setQueryData<BoostEvents>(queryKey, (known = []) => [...known, event]),
    onSettled: () => {
      for (const stale of [COMMUNITY_BOOSTS_KEY, ['discover', 'boosts']]) {
        void queryClient.invalidateQueries({ queryKey: stale });
      }
    },
  } as const;
  const boost = useMutation({
    ...change,
    mutationFn: async () => {
      if (ids.length === 0) throw new Error('Nothing listed to boost');
      return publish(buildBoostEvent(ids));
    },
  });
  const unboost = useMutation({
    ...change,
    mutationFn: async () => {
      // Includes expired ones.
      const own = events.filter(({ kind, pubkey }) => kind === BOOST_KIND && pubkey === user?.pubkey);
      return own.length > 0 ? publish(buildBoostDeletion(own.map(({ id }) => id))) : undefined;
    },
  });
  return {
    boosts: all.filter(({ pubkey }) => members.some((member) => member === pubkey)),
    mine: all.find(({ pubkey }) => pubkey === user?.pubkey),
    isLoading,
    boost: boost.mutateAsync,
    isBoosting: boost.isPending,
    unboost: unboost.mutateAsync,
    isUnboosting: unboost.isPending,
  };
}

import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { fetchDiscoverListings } from './fetch-discover-listings.ts';
import type { DiscoverListing } from './listing-events.ts';
import { useDiscoverRelays } from './use-discover-relays.ts';

/** A community's listings on Discover. */
export const COMMUNITY_LISTINGS_KEY = ['discover', 'link-announcements'] as const;
const STALE_MS = 30_000;
const NONE: readonly DiscoverListing[] = [];

export interface CommunityListings {
  /** Newest first. An invite link can have several, by different publishers. */
  readonly listings: readonly DiscoverListing[];
  /** The creator of each invite link. */
  readonly creatorOf: ReadonlyMap<Hex64, Pubkey>;
  readonly isLoading: boolean;
}

export interface CommunityListingsOptions {
  /** The account's new links, which may not be in the community's list yet. */
  readonly ownLinkSigners?: readonly Hex64[];
  /** Also include listings by non-members. Discover hides them, and finding them takes many requests. */
  readonly withStrangers?: boolean;
  readonly enabled?: boolean;
}

/** The listings of any of the community's invite links. */
export function useDiscoverListings(
  control: Pick<ControlState, 'ownerHex' | 'registriesByCreator'> | undefined,
  { enabled = true, ownLinkSigners = [], withStrangers = false }: CommunityListingsOptions = {},
): CommunityListings {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const relays = useDiscoverRelays();
  const registries = [...(control?.registriesByCreator ?? [])];
  const creatorOf = new Map(registries.flatMap(([creator, links]) => links.map((link) => [link, creator] as const)));
  const linkSigners = [...new Set([...creatorOf.keys(), ...ownLinkSigners])].toSorted();
  const creators = registries.filter(([, links]) => links.length > 0).map(([creator]) => creator);
  const publishers = [...creators, ...(control ? [control.ownerHex] : []), ...(user ? [user.pubkey] : [])];
  const authors = [...new Set(publishers)].toSorted();
  const { data = NONE, isLoading } = useQuery({
    queryKey: [...COMMUNITY_LISTINGS_KEY, relays, linkSigners, authors, withStrangers],
    queryFn: ({ signal }) =>
      fetchDiscoverListings(
        nostr,
        relays,
        { linkSigners: new Set(linkSigners), authors, includeRecent: withStrangers },
        signal,
      ),
    enabled: enabled && relays.length > 0 && linkSigners.length > 0,
    staleTime: STALE_MS,
  });
  return { listings: data, creatorOf, isLoading };
}

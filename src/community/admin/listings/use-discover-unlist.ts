import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { removeListingsFromDirectoryCache } from './directory/directory-page.ts';
import { fetchDiscoverListings } from './fetch-discover-listings.ts';
import { buildListingDeletion, type DiscoverListing } from './listing-events.ts';
import { COMMUNITY_LISTINGS_KEY } from './use-discover-listings.ts';
import { useDiscoverRelays } from './use-discover-relays.ts';
import { useListingPublish } from './use-listing-publish.ts';

const SIGN_IN = { id: 'useDiscoverListings.signInToRemove', defaultMessage: 'Sign in to remove a listing.' };

export interface DiscoverUnlist {
  /** Deletes the account's own listings among these. Resolves to their number. */
  readonly unlist: (listings: readonly DiscoverListing[]) => Promise<number>;
  readonly isUnlisting: boolean;
  /**
   * Deletes all of the account's listings of these invite links. Rejects if the listings couldn't be determined. Those
   * in `known` are deleted even if the relay that has them doesn't answer.
   */
  readonly unlistLinks: (linkSigners: readonly Hex64[], known?: readonly DiscoverListing[]) => Promise<number>;
}

export function useDiscoverUnlist(): DiscoverUnlist {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const relays = useDiscoverRelays();
  const queryClient = useQueryClient();
  const publish = useListingPublish();
  const { isPending, mutateAsync: unlist } = useMutation({
    networkMode: 'always',
    mutationFn: async (listings: readonly DiscoverListing[]) => {
      if (!user) throw new Error(translate(SIGN_IN));
      const ids = new Set(
        listings.filter(({ source }) => source.pubkey === user.pubkey).map(({ source }) => source.id),
      );
      if (ids.size === 0) return 0;
      await publish(buildListingDeletion([...ids]));
      const isGone = ({ source }: DiscoverListing) => ids.has(source.id);
      queryClient.setQueriesData<readonly DiscoverListing[]>(
        { queryKey: COMMUNITY_LISTINGS_KEY },
        (known) => known && known.filter((listing) => !isGone(listing)),
      );
      await removeListingsFromDirectoryCache(queryClient, isGone);
      void queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTINGS_KEY });
      return ids.size;
    },
  });
  const unlistLinks = async (linkSigners: readonly Hex64[], known: readonly DiscoverListing[] = []) => {
    if (!user) throw new Error(translate(SIGN_IN));
    const query = { linkSigners: new Set(linkSigners), authors: [user.pubkey], isStrict: true };
    return unlist([...known, ...(await fetchDiscoverListings(nostr, relays, query))]);
  };
  return { unlist, isUnlisting: isPending, unlistLinks };
}

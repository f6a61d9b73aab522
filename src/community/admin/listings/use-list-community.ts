import { useQueryClient } from '@tanstack/react-query';
import { translate } from '#src/i18n/translate.ts';
import { DIRECTORY_KEY } from './directory/directory-page.ts';
import { buildListingEvent } from './listing-events.ts';
import { COMMUNITY_LISTINGS_KEY } from './use-discover-listings.ts';
import { useListingPublish } from './use-listing-publish.ts';

const BUILD_FAILED = { id: 'shareToDiscoverDialog.buildFailed', defaultMessage: "Couldn't build the listing." };

/** Publishes an invite link, including its secret, on Discover. */
export function useListCommunity(): (inviteUrl: string) => Promise<void> {
  const queryClient = useQueryClient();
  const publish = useListingPublish();
  return async (inviteUrl) => {
    const listing = buildListingEvent({ inviteUrl });
    if (!listing) throw new Error(translate(BUILD_FAILED));
    await publish(listing);
    for (const queryKey of [DIRECTORY_KEY, COMMUNITY_LISTINGS_KEY]) void queryClient.invalidateQueries({ queryKey });
  };
}

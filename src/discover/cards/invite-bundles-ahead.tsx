import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { useIsSettled } from '#src/core/use-is-settled.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useDiscoverAuthors } from '#src/community/admin/listings/curation/use-discover-authors.ts';
import { authorsKey, directoryQueryOptions } from '#src/community/admin/listings/directory/directory-page.ts';
import { useDiscoverRelays } from '#src/community/admin/listings/use-discover-relays.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { inviteBundleQuery } from './invite-bundle-query.ts';

const DELAY_MS = 3_500;
const CARDS = 12;

/** Opens the first listings of Discover in advance, so that their cards appear at once. */
export const InviteBundlesAhead = () => useIsSettled() && <FirstCards />;

function FirstCards(): null {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const relays = useDiscoverRelays();
  const { authors, isLoading, packAuthors } = useDiscoverAuthors('network', { buildNetwork: false });
  const isReady = relays.length > 0 && !isLoading && authors?.length !== 0;
  const fetchAhead = useEffectEvent(async () => {
    const { pages } = await queryClient.fetchInfiniteQuery(directoryQueryOptions(nostr, relays, authors));
    const listings = pages[0]?.invites ?? [];
    const isCurated = ({ source }: (typeof listings)[number]) => packAuthors.includes(source.pubkey);
    const first = [...listings.filter(isCurated), ...listings.filter((listing) => !isCurated(listing))];
    for (const { inviteUrl } of first.slice(0, CARDS)) {
      void queryClient.prefetchQuery(inviteBundleQuery(nostr, queryClient, parseInviteLink(inviteUrl)));
    }
  });
  const inputs = isReady ? [...relays, authorsKey(authors)].join(' ') : undefined;
  useEffect(() => {
    if (inputs === undefined) return undefined;
    const timer = setTimeout(() => void fetchAhead().catch(() => {}), DELAY_MS); // The page loads them itself.
    return () => clearTimeout(timer);
  }, [inputs]);
  return null;
}

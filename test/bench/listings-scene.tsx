// The list of communities in Discover, and a plain grid with as many cards.
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import type { DiscoverListing } from '#src/community/admin/listings/listing-events.ts';
import { encodeInviteFragment } from '#src/community/protocol/invites/invite-fragment.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { ListedCommunities } from '#src/discover/page/community-grid.tsx';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { safeNaddrEncode } from '#src/core/nostr/nip19.ts';
import { BrowserRouter } from '#src/shell/routes/router.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';

/**
 * Renders the same 2,000 listings in two ways: `Listings` uses the app's own grid inside the
 * providers it needs, and `PlainListings` uses bare markup as a yardstick. Loading the module
 * builds the listings and fills the query cache with three entries for each of them, before
 * anything renders. The relay sets are empty, so the scene is meant to live off that cache.
 */
const COMMUNITIES = 2_000;
const DESCRIPTION = 'Where people who look at the sky in the evening tell each other what has passed over them.';

/**
 * Adding 4,096, which is 1000 in hexadecimal, makes each number used here four digits long, and 16
 * repetitions give the 64 characters of a public key. 0 becomes "1000" and 1,999 becomes "17cf",
 * each repeated. Without the addition, small numbers would give shorter keys.
 */
const keyOf = (number: number) => (number + 4_096).toString(16).repeat(16);
const secret = encodeInviteFragment(new Uint8Array(16), []);

/**
 * All links share one fragment and differ by the signer's key inside the `naddr`. The 2,000
 * listings belong to 50 authors with 40 each, and `created_at` falls from 2,000 to 1, so the array
 * runs from newest to oldest.
 */
const listings = Array.from({ length: COMMUNITIES }, (_, number): DiscoverListing => {
  const linkSigner = keyOf(number);
  const naddr = safeNaddrEncode({ kind: INVITE_BUNDLE_KIND, pubkey: linkSigner, identifier: '' });
  const source = { id: linkSigner, pubkey: keyOf(number % 50), created_at: COMMUNITIES - number } as NostrEvent;
  return { inviteUrl: `${naddr}#${secret}`, linkSigner, source };
});

/**
 * The signer's key also fills the id, the salt and the root. It is unique for each listing and has
 * the right length, but the values aren't derived from one another as in a real community.
 */
const bundleOf = ({ linkSigner, source }: DiscoverListing, number: number): InviteBundle => ({
  community_id: linkSigner,
  owner: source.pubkey,
  owner_salt: linkSigner,
  community_root: linkSigner,
  root_epoch: 0,
  channels: [],
  relays: [],
  name: `Community ${number}`,
  description: DESCRIPTION,
});

/** Filled, as if the user had already opened all of them. */
const queryClient = new QueryClient();
// React Query finds an entry by an equal key, so these keys have to change together with those
// that the cards ask for.
for (const [number, listing] of listings.entries()) {
  const { linkSigner } = listing;
  queryClient.setQueryData(['discover', 'invite-bundle', linkSigner], bundleOf(listing, number));
  // This has to be `null`: React Query ignores `undefined` here and would leave the query without
  // data.
  queryClient.setQueryData(['discover', 'dissolved', linkSigner], null);
  queryClient.setQueryData(['discover', 'control-peek', linkSigner], { channelCount: 5, publicChannelIdHexes: [] });
}

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
const directory = {
  boostOnly: new Set<string>(),
  boosts: new Map(),
  packAuthors: [],
  trustedAuthors: [],
  vouchers: null,
  hasNextPage: false,
  isFetchingNextPage: false,
  // Does nothing, in line with `hasNextPage: false`: the whole list is there from the start.
  fetchNextPage: () => {},
  pageCount: 20,
};

export const Listings = () => (
  <QueryClientProvider client={queryClient}>
    <AppProvider storageKey="bench">
      <EventStoreProvider>
        <NostrProvider relaySets={relaySets}>
          <BrowserRouter>
            <div className="flex-1 overflow-y-auto">
              <ListedCommunities listings={listings} directory={directory} query="" />
            </div>
          </BrowserRouter>
        </NostrProvider>
      </EventStoreProvider>
    </AppProvider>
  </QueryClientProvider>
);

/**
 * Puts all 2,000 cards into the document at once, without queries or providers, in a scrolling box
 * with the same classes as the one above.
 */
export const PlainListings = () => (
  <div className="flex-1 overflow-y-auto">
    <div className="grid grid-cols-[repeat(auto-fill,minmax(17rem,1fr))] gap-4">
      {listings.map(({ linkSigner }, number) => (
        <article key={linkSigner} className="flex flex-col overflow-hidden rounded-lg border border-line bg-card">
          <div className="aspect-3/1 bg-muted" />
          <div className="flex flex-1 flex-col gap-2.5 p-3">
            <h2 className="text-base font-semibold">Community {number}</h2>
            <p className="line-clamp-2 text-sm">{DESCRIPTION}</p>
            <button type="button" className="btn cut mt-auto">
              Join
            </button>
          </div>
        </article>
      ))}
    </div>
  </div>
);

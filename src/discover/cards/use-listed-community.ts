import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { DiscoverBoost } from '#src/core/boosts.ts';
import { parsePubkey, type CommunityId } from '#src/core/contracts/ids.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { filterBoostsByVouchers, latestBoostsForListings } from '#src/community/admin/listings/boost-events.ts';
import { isCommunityOwnerOrCreator, type DiscoverListing } from '#src/community/admin/listings/listing-events.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { checkDissolved } from '#src/community/sync/control/check-dissolved.ts';
import { knownDissolvedAt } from '#src/community/sync/control/dissolution.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { DiscoverBoostContext } from './boost-context.ts';
import { inviteBundleQuery } from './invite-bundle-query.ts';

const FALLBACK_NAME = messageDescriptor({
  id: 'communityListingCard.fallbackName',
  defaultMessage: 'Encrypted community',
});

const DISSOLVED_STALE_MS = 600_000;

/** What a card shows of a community. */
export interface ListedCommunity {
  readonly bundle: InviteBundle;
  /** Available only to members. */
  readonly state: ControlState | undefined;
  readonly isJoined: boolean;
  readonly name: string;
  readonly description: string | undefined;
  readonly icon: EncryptedImageRef | undefined;
  readonly banner: EncryptedImageRef | undefined;
  /** Only the boosts that count here. */
  readonly boosts: readonly DiscoverBoost[];
}

export type ListingStatus = 'loading' | 'hidden' | 'shown' | 'dissolved';

export interface UseListedCommunityOptions {
  /** The search text. */
  readonly filter: string;
  /** Whether the listing is included only because somebody has boosted it. */
  readonly needsBoost: boolean;
}

/**
 * Opens a listing. It is hidden if its link doesn't work any more, if the community is blocked or doesn't match the
 * search, or if neither its owner nor the link's creator has listed it.
 */
export function useListedCommunity(
  { inviteUrl, source }: DiscoverListing,
  { filter, needsBoost }: UseListedCommunityOptions,
): { readonly status: ListingStatus; readonly community: ListedCommunity | undefined } {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const link = parseInviteLink(inviteUrl);
  const { data: bundle, isError, isPending } = useQuery(inviteBundleQuery(nostr, queryClient, link));
  const isBlocked = useCommunityBlockedPredicate();
  const joined = useCommunity(bundle?.community_id);
  const { data: state } = useControlState(joined);
  const { boosts, vouchers } = useContext(DiscoverBoostContext);

  const name = state?.metadata?.name?.trim() || bundle?.name.trim() || formatMessage(FALLBACK_NAME);
  const named = filterBoostsByVouchers(latestBoostsForListings(boosts, [source.id]), vouchers, bundle?.owner);
  const isWanted =
    bundle !== undefined &&
    !isError &&
    !isBlocked(bundle.community_id) &&
    isCommunityOwnerOrCreator(bundle, source.pubkey) &&
    (!needsBoost || named.length > 0) &&
    name.toLowerCase().includes(filter.trim().toLowerCase());
  const owner = parsePubkey(bundle?.owner ?? '');
  const dissolved = useQuery({
    queryKey: ['discover', 'dissolved', bundle?.community_id],
    queryFn: async () => {
      if (!bundle || !owner) return null;
      const { community_id: communityId, relays } = bundle;
      return (await checkDissolved(nostr.asGuest, { communityId, owner, relays }, { isGuest: true })) ?? null;
    },
    enabled: isWanted && owner !== undefined,
    staleTime: DISSOLVED_STALE_MS,
    retry: false,
  });

  if (!link) return { status: 'hidden', community: undefined };
  if (isPending) return { status: 'loading', community: undefined };
  if (!isWanted) return { status: 'hidden', community: undefined };
  const community: ListedCommunity = {
    bundle,
    state,
    isJoined: joined !== undefined,
    name,
    description: state?.metadata?.description?.trim() || bundle.description?.trim() || undefined,
    icon: imageOf(state?.metadata?.icon) ?? bundle.icon,
    banner: imageOf(state?.metadata?.banner) ?? bundle.banner,
    boosts: named,
  };
  if (dissolved.isLoading) return { status: 'loading', community };
  // After dissolving it, users don't have to wait for the next request to relays.
  const dissolvedMs = knownDissolvedAt(bundle.community_id as CommunityId) ?? dissolved.data;
  return { status: typeof dissolvedMs === 'number' ? 'dissolved' : 'shown', community };
}

const imageOf = (value: unknown): EncryptedImageRef | undefined => (isEncryptedImageRef(value) ? value : undefined);

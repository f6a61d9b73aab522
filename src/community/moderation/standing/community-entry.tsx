'use no memo';

import { Suspense, useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { BootSplash } from '#src/shell/ui/status/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { useFormerMembership } from '#src/community/sync/list/use-former-membership.ts';

/** Members never need these. */
const FlagshipJoinGate = lazyPart('elsewhere', async () => (await import('./flagship-join-gate.tsx')).FlagshipJoinGate);
const LockedListPage = lazyPart('elsewhere', async () => (await import('./locked-list-page.tsx')).LockedListPage);

export interface CommunityEntryProps {
  readonly communityId: string;
  /** Shown if the community requires an application. */
  readonly applyGate?: ReactNode;
  /** The community's page. Also rendered while the account's membership isn't known yet. */
  readonly children: ReactNode;
}

/** Shows the way to join this deployment's community to users who aren't members. */
export function CommunityEntry({ applyGate, children, communityId }: CommunityEntryProps) {
  const community = useCommunity(communityId);
  const { user } = useCurrentUser();
  const { data, isFetching } = useCommunityList();
  const former = useFormerMembership(communityId);
  const [askedFor, setAskedFor] = useState<string>();
  // The device's copy loads first and may be from before the account joined on another device. Once relays have been
  // queried, later refetches don't hide the gate from the user.
  if (user && data && !isFetching && askedFor !== user.pubkey) setAskedFor(user.pubkey);
  if (community) return children;
  if (user && (!user.signer.nip44 || data?.decryptFailed)) {
    return (
      <Suspense fallback={<BootSplash />}>
        <LockedListPage />
      </Suspense>
    );
  }
  if (!data || askedFor !== user?.pubkey) return children;
  return (
    <Suspense fallback={<BootSplash />}>
      <FlagshipJoinGate communityId={communityId} former={former} applyGate={applyGate} />
    </Suspense>
  );
}

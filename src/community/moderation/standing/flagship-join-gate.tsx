import { useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { Navigate } from '#src/shell/routes/router.tsx';
import { useSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { AccountArea } from '#src/shell/ui/panes/account-area.tsx';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { useKnownDissolution } from '#src/community/sync/control/use-known-dissolution.ts';
import type { CommunityRemoval } from '#src/community/sync/list/types.ts';
import { FormerMemberPage } from './former-member-page.tsx';
import { OstrelJoin } from './ostrel-join.tsx';

export interface FlagshipJoinGateProps {
  readonly communityId: string;
  /** How the user left the community; `undefined` for new users. */
  readonly former: CommunityRemoval | 'left' | undefined;
  /** Shown if joining requires an application. */
  readonly applyGate: ReactNode;
}

/** What signed-in users see of this deployment's community before they are members. */
export function FlagshipJoinGate({ applyGate, communityId, former }: FlagshipJoinGateProps) {
  const { user } = useCurrentUser();
  const [isComingBack, setComingBack] = useState(false);
  const dissolvedMs = useKnownDissolution(communityId as CommunityId);
  if (useSignupProfilePending(user?.pubkey)) return <Navigate to="/" replace />;
  const entrance = CONFIGURED_APPLY_ADDRESS ? applyGate : <OstrelJoin communityId={communityId} />;
  if (!former) return entrance;
  if (dissolvedMs === undefined) return null;
  const reason = dissolvedMs === null ? former : 'dissolved';
  return (
    <>
      <RailSlot />
      <div className="flex h-full min-w-0 flex-1 flex-col bg-background">
        {isComingBack ? entrance : <FormerMemberPage former={reason} onComeBack={() => setComingBack(true)} />}
        <AccountArea className="mx-auto w-60 max-w-full p-2 pb-[calc(0.5rem+env(safe-area-inset-bottom))]" />
      </div>
    </>
  );
}

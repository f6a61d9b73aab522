import type { ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { Navigate } from '#src/shell/routes/router.tsx';
import { useSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { OstrelJoin, type OstrelJoinProps } from './ostrel-join.tsx';

export interface FlagshipJoinGateProps extends OstrelJoinProps {
  /** Where people join by application. */
  readonly applyGate: ReactNode;
}

/** What a signed-in person sees of this deployment's community before being a member. */
export function FlagshipJoinGate({ applyGate, ...props }: FlagshipJoinGateProps) {
  const { user } = useCurrentUser();
  if (useSignupProfilePending(user?.pubkey)) return <Navigate to="/" replace />;
  return CONFIGURED_APPLY_ADDRESS ? applyGate : <OstrelJoin {...props} />;
}

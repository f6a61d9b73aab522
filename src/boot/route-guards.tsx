'use no memo';

// Checks between an address and its page. Users who may not see a page are redirected to the start instead of an error.
import { useEffect, useLayoutEffect, useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { HAS_GROUP_PAGES, isConfiguredCommunity } from '#src/core/config/build-config.ts';
import type { RouteState } from '#src/shell/routes/overlays.ts';
import { Navigate, useLocation, usePageId } from '#src/shell/routes/router.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { parseSignupInvitation, setPendingSignupInvitation } from '#src/shell/routes/signup-invitation.ts';
import { PAGES } from '#src/layout/pages.ts';

interface GuardProps {
  readonly children: ReactNode;
}

export const ToStart = () => <Navigate to="/" replace />;

/** Users who open a link while signed out get to it after signing in. */
export function RequireSignIn({ children }: GuardProps) {
  const isSignedIn = useCurrentUser().user !== undefined;
  // The next account shouldn't continue where the last one was.
  const [wasSignedIn] = useState(isSignedIn);
  const { pathname, search, hash } = useLocation();
  if (isSignedIn) return children;
  const state: RouteState = wasSignedIn ? {} : { wanted: pathname + search + hash };
  return <Navigate to="/" replace state={state} />;
}

export const CommunityEntry = lazyPart(
  'reading',
  async () => (await import('#src/community/moderation/standing/community-entry.tsx')).CommunityEntry,
);

/** Loaded on demand, because most deployments have no application form, and members never see it. */
const ApplyGate = lazyPart('elsewhere', async () => {
  const [{ ApplyGate: Gate }, { sentApplicationsReady }] = await Promise.all([
    import('#src/community/settings/apply/apply-gate.tsx'),
    import('#src/community/admin/apply/sent-applications.ts'),
  ]);
  await sentApplicationsReady(); // So that the first render already knows the user's application.
  return Gate;
});

const CommunityBlocked = lazyPart(
  'elsewhere',
  async () => (await import('#src/discover/join/community-blocked.tsx')).CommunityBlocked,
);

/** This deployment opens a single community, and lets users join who aren't members yet. */
export function RequireCommunity({ children }: GuardProps) {
  const communityId = usePageId();
  const isBlocked = useCommunityBlockedPredicate();
  if (!isConfiguredCommunity(communityId)) return <ToStart />;
  if (isBlocked(communityId)) return <CommunityBlocked />;
  return (
    <RequireSignIn>
      <CommunityEntry communityId={communityId} applyGate={<ApplyGate communityId={communityId} />}>
        {children}
      </CommunityEntry>
    </RequireSignIn>
  );
}

export function RequireDms({ children }: GuardProps) {
  const dmsDisabled = useSetting('dmsDisabled');
  return dmsDisabled ? <ToStart /> : <RequireSignIn>{children}</RequireSignIn>;
}

const isAddress = (text: string): boolean => text.toLowerCase().startsWith('naddr1');

export function InviteRoute() {
  // The chat opens after accepting an invite.
  useEffect(() => void PAGES.InvitePage.whenLoaded().then(() => PAGES.TavrinePage.preload()), []);
  const { search } = useLocation();
  if (isAddress(usePageId())) return <PAGES.InvitePage />;
  // Invites to workspaces contain their server.
  if (!HAS_GROUP_PAGES || !new URLSearchParams(search).get('r')) return <ToStart />;
  return (
    <RequireSignIn>
      <PAGES.WorkspaceInvitePage />
    </RequireSignIn>
  );
}

/** A path with a single word identifies a user, or an event that was published. */
export function UserRoute() {
  return isAddress(usePageId()) ? <PAGES.NaddrPage /> : <PAGES.UserPage />;
}

/** Saves an invitation to sign up for the signed-out screen. It is ignored if the user is already signed in. */
export function JoinRoute() {
  const isSignedIn = useCurrentUser().user !== undefined;
  const { search } = useLocation();
  useLayoutEffect(() => {
    const invitation = isSignedIn ? null : parseSignupInvitation(search);
    if (invitation) setPendingSignupInvitation(invitation);
  }, [isSignedIn, search]);
  return <ToStart />;
}

/** Redirects older links. */
export function DmsRedirect() {
  const { pathname, search, hash } = useLocation();
  return <Navigate to={pathname.replace(/^\/dms/i, '/dm') + search + hash} replace />;
}

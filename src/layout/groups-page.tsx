// The pages of relay groups and their servers.
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { Navigate, useLocation } from '#src/shell/routes/router.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { JoinButton } from '#src/discover/join/join-button.tsx';
import { GroupPage } from '#src/groups/page/group-page.tsx';
import { GroupPartsContext, type GroupParts } from '#src/groups/parts.ts';
import { ServerPage } from '#src/groups/server/server-page.tsx';
import { ServerVisit } from '#src/groups/server/server-visit.tsx';
import { GroupSteps } from './quick-switcher/group-steps.ts';

const PARTS: GroupParts = {
  VoiceButton: lazyPart(
    'elsewhere',
    async () => (await import('#src/calls/people/groups/group-voice-button.tsx')).GroupVoiceButton,
  ),
  RowMark: lazyPart(
    'elsewhere',
    async () => (await import('#src/calls/people/groups/group-call-mark.tsx')).GroupCallMark,
  ),
  BelowRow: lazyPart(
    'elsewhere',
    async () => (await import('#src/calls/people/groups/group-call-people.tsx')).GroupCallPeople,
  ),
  ServerIdentity: lazyPart(
    'elsewhere',
    async () => (await import('#src/settings/profile/own/server-profile-dialog.tsx')).ServerProfileDialog,
  ),
  joinButton: <JoinButton />,
};

export function GroupsPage() {
  const { pathname } = useLocation();
  const route = parseRoutePath(pathname);
  if (route?.kind !== 'nip29' || route.pane === 'projects') return <Navigate to="/" replace />;
  if (route.pane === 'inbox') return <Navigate to="/notifications" replace />;
  const { groupId, relayUrl } = route;
  return (
    <GroupPartsContext value={PARTS}>
      <ServerVisit relayUrl={relayUrl}>
        <GroupSteps {...route} />
        {groupId ? <GroupPage key={relayUrl} route={{ ...route, groupId }} /> : <ServerPage relayUrl={relayUrl} />}
      </ServerVisit>
    </GroupPartsContext>
  );
}

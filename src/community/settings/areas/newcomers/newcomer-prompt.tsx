import { useEffect, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { CONFIGURED_COMMUNITY_ID, isConfiguredCommunity } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunity, useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { useMemberAreas } from '../facets/use-member-areas.ts';
import { isNewcomer, isToBeAsked, noteAsked, wasAsked } from './asked-newcomers.ts';
import { atCalmMoment } from '#src/shell/ui/overlays/calm-moment.ts';

const NewcomerDialog = lazyPart('elsewhere', async () => (await import('./newcomer-dialog.tsx')).NewcomerDialog);

/** The profile pane has the same questions, and users in the settings are busy with something else. */
const BUSY_PANES: ReadonlySet<string> = new Set(['profile', 'settings']);

/** Asks new members of the main community while its page is open. */
export function NewcomerPrompt() {
  const route = parseRoutePath(useLocation().pathname);
  const me = useCurrentUser().user?.pubkey;
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  const entry = useCommunityListEntry(CONFIGURED_COMMUNITY_ID);
  const isHere =
    route?.kind === 'tavrine' && isConfiguredCommunity(route.communityId) && !BUSY_PANES.has(route.pane ?? '');
  if (!me || !community || !isHere || !isNewcomer(entry && joinedMsOf(entry))) return null;
  return <Question key={me} community={community} me={me} />;
}

interface QuestionProps {
  readonly community: Community;
  readonly me: Pubkey;
}

function Question({ community, me }: QuestionProps) {
  const [isDone, setDone] = useState(() => wasAsked(me, community.idHex));
  const close = () => {
    noteAsked(me, community.idHex);
    setDone(true);
  };
  // Most members have already been asked, so the choices of all members needn't be loaded for them.
  return isDone ? null : <AwaitedQuestion community={community} onClose={close} />;
}

function AwaitedQuestion({ community, onClose }: { readonly community: Community; readonly onClose: () => void }) {
  const areas = useMemberAreas(community);
  const [isAsking, setAsking] = useState(false);
  const isDue = isToBeAsked(areas);
  // Once shown, the dialog stays open even when the first answers are saved.
  useEffect(() => (isDue ? atCalmMoment(() => setAsking(true)) : undefined), [isDue]);
  if (!isAsking) return null;
  return (
    <SeldomPart>
      <NewcomerDialog areas={areas} onClose={onClose} />
    </SeldomPart>
  );
}

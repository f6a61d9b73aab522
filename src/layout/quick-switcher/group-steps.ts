import type { Nip29Route } from '#src/shell/routes/route-path.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { useRelayGroups } from '#src/groups/data/use-relay-groups.ts';
import { useVelkDmVisibility } from '#src/groups/data/use-velk-dms.ts';
import { planSections } from '#src/groups/server/plan-sections.ts';
import { useIsVelkServer } from '#src/media/sources/use-is-velk-server.ts';
import { useChannelSteps } from './use-channel-steps.ts';

/** Alt with an arrow key opens the next channel of a server, in the order of its column. */
export function GroupSteps({ groupId, relayUrl }: Nip29Route): null {
  const navigate = useNavigate();
  const { data: groups = [] } = useRelayGroups(relayUrl);
  const { isVelk } = useIsVelkServer(relayUrl);
  const sections = planSections(groups, useVelkDmVisibility(isVelk ? relayUrl : undefined));
  const inOrder = isVelk ? Object.values(sections).flat() : groups;
  useChannelSteps(
    inOrder.map(({ id }) => id),
    groupId,
    (id) => void navigate(buildRoutePath({ kind: 'nip29', relayUrl, groupId: id })),
  );
  return null;
}

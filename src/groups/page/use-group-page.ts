import { useContext } from 'react';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { serverKey } from '#src/accounts/lists/groups/group-list.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useIsVelkServer } from '#src/media/sources/use-is-velk-server.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { useGroup } from '../data/use-group.ts';
import { useNip29Membership } from '../data/use-group-membership.ts';
import { useRelayMembers } from '../data/use-relay-members.ts';
import { type VelkChannelType, velkChannelTopic, velkChannelType } from '../model/velk-channels.ts';
import type { RelayGroup } from '../types.ts';
import { type GroupLeaders, listGroupLeaders } from './group-leaders.ts';

/** The state that all parts of a group's page share. */
export interface GroupPageState {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly me: Pubkey | undefined;
  /** Undefined until the relay has described it. */
  readonly group: RelayGroup | undefined;
  /** Whether that is still being loaded. */
  readonly isLoading: boolean;
  /** The kind of server that hosts the group; undefined until the relay has said so. */
  readonly server: 'relay' | 'workspace' | undefined;
  /** Only for workspaces. */
  readonly channelType: VelkChannelType | undefined;
  readonly topic: string | undefined;
  readonly leaders: GroupLeaders;
  readonly members: readonly Pubkey[];
  readonly memberRoles: ReadonlyMap<Pubkey, string>;
  readonly isAdmin: boolean;
  readonly isMember: boolean;
  /**
   * Only the account's own list says that the user is a member of this private group, and the relay reveals more to
   * members only. So the user may still be waiting to be admitted.
   */
  readonly isPerhapsWaiting: boolean;
  /** Whether it is still unknown if the user is a member. */
  readonly isMembershipPending: boolean;
}

/** Users who are waiting for an admin can still join with an invite. */
export const mayAskToJoin = (
  page: Pick<GroupPageState, 'isLoading' | 'isMember' | 'isMembershipPending' | 'isPerhapsWaiting' | 'me'>,
  inviteCode: string,
): boolean =>
  page.me !== undefined &&
  !page.isLoading &&
  !page.isMembershipPending &&
  (!page.isMember || (page.isPerhapsWaiting && inviteCode !== ''));

/** Most servers quickly report what they are. After this time, the group is shown without knowing that. */
const SERVER_WAIT_MS = 2_000;
const NOBODY: readonly Pubkey[] = [];
const NO_ROLES: ReadonlyMap<Pubkey, string> = new Map();

export function useGroupPage(relayUrl: RelayUrl, groupId: string): GroupPageState {
  const me = useContext(CurrentUserContext).user?.pubkey;
  const { data: state, isLoading } = useGroup(relayUrl, groupId);
  const { group, memberRoles = NO_ROLES, members = NOBODY } = state ?? {};
  const { isVelk, ready } = useIsVelkServer(relayUrl);
  const isSilent = useDelayedFlag(!ready, SERVER_WAIT_MS) && group !== undefined;
  const relayMembers = useRelayMembers(relayUrl);
  const membership = useNip29Membership(relayUrl, groupId);
  const { data: list } = useUserGroupList();

  const leaders = listGroupLeaders(state?.admins ?? [], relayMembers);
  const isAdmin = me !== undefined && leaders.has(me);
  const isListed = list?.groups.some(({ id, relay }) => id === groupId && serverKey(relay) === relayUrl) === true;
  // The account's own list also contains groups that it is waiting for or was removed from. So the list only counts if
  // the relay reveals nothing.
  const isDenied = membership.wasRemoved || members.length > 0;
  const isProven = me !== undefined && (isAdmin || members.includes(me) || membership.isMember);
  const isMember = isProven || (me !== undefined && isListed && !isDenied);
  return {
    relayUrl,
    groupId,
    me,
    group,
    isLoading,
    server: ready || isSilent ? (isVelk ? 'workspace' : 'relay') : undefined,
    channelType: isVelk && group ? velkChannelType(group.event) : undefined,
    topic: (isVelk && group && velkChannelTopic(group.event)) || group?.about,
    leaders,
    members,
    memberRoles,
    isAdmin,
    isMember,
    isPerhapsWaiting: isMember && !isProven && !membership.isLoading && group?.isPrivate === true,
    isMembershipPending: me !== undefined && !isMember && (isLoading || membership.isLoading),
  };
}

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

/** What the parts of a group's page share. */
export interface GroupPageState {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly me: Pubkey | undefined;
  /** Missing until the relay has described it. */
  readonly group: RelayGroup | undefined;
  /** The relay may still do so. */
  readonly isLoading: boolean;
  /** What keeps the group; nothing while the relay hasn't said so. */
  readonly server: 'relay' | 'workspace' | undefined;
  /** In a workspace alone. */
  readonly channelType: VelkChannelType | undefined;
  readonly topic: string | undefined;
  readonly leaders: GroupLeaders;
  readonly members: readonly Pubkey[];
  readonly memberRoles: ReadonlyMap<Pubkey, string>;
  readonly isAdmin: boolean;
  readonly isMember: boolean;
  /** Only the reader's own list says so, and the relay tells nobody but members more. */
  readonly isPerhapsWaiting: boolean;
  /** Nobody knows yet whether the reader is one. */
  readonly isMembershipPending: boolean;
}

/** Whoever waits for an admin can still come in with an invite. */
export const mayAskToJoin = (
  page: Pick<GroupPageState, 'isLoading' | 'isMember' | 'isMembershipPending' | 'isPerhapsWaiting' | 'me'>,
  inviteCode: string,
): boolean =>
  page.me !== undefined &&
  !page.isLoading &&
  !page.isMembershipPending &&
  (!page.isMember || (page.isPerhapsWaiting && inviteCode !== ''));

/** Most servers say at once what they are. What the device has is shown in the end even so. */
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
  // The account's own list also has groups that it waits for, or was removed from. It counts where the relay is silent.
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

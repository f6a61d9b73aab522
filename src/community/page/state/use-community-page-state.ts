import { useEffect, useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isConfiguredCommunity, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { parseChannelId, type Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { wireKeyForCommunity } from '#src/core/names/wire-scopes.ts';
import { markWireFocused } from '#src/core/wire/wire-focus.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { buildRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { useWriterBinding } from '#src/community/admin/channels/use-writer-binding.ts';
import { type GuestbookQuery, useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { useStreamAuthFor } from '#src/community/admin/stream-auth/use-stream-auth-for.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity, useCommunityExcluded } from '#src/community/sync/list/use-communities.ts';
import { useStranded } from '#src/community/sync/rekey/use-stranded.ts';
import { useActivePause } from '#src/community/sync/send/use-active-pause.ts';
import { type CommunityPage, mayWriteAtAll } from '#src/community/view/community-page.ts';
import { useEarlyMessages } from '#src/community/view/reading/use-early-messages.ts';
import { chooseChannel } from './choose-channel.ts';
import { roleRights } from './page-rights.ts';
import { useLastChannel, useRememberChannel } from './use-last-channel.ts';
import { useMemberProfiles } from './use-member-profiles.ts';
import { useMembers } from './use-members.ts';

export interface CommunityPageState extends CommunityPage {
  readonly nicknames: ReadonlyMap<string, string> | undefined;
}

/** The state shared by all parts of a community's page. */
export function useCommunityPageState(route: TavrineRoute): CommunityPageState {
  const { communityId } = route;
  const me = useCurrentUser().user?.pubkey;
  const community = useCommunity(communityId);
  const { data: control } = useControlState(community);
  const mainChannel = isConfiguredCommunity(communityId) ? MAIN_CHANNEL_ID : undefined;
  useEarlyMessages(community, parseChannelId(route.channelId) ?? mainChannel);
  const channels = useCommunityChannels(community);
  const guestbook = useGuestbook(community);
  const isDissolved = typeof useCommunityDissolved(community).data === 'number';
  const isExcluded = useCommunityExcluded(communityId);
  const isStranded = useStranded(community);
  const pause = useActivePause(community);
  const members = useMembers(community, control, channels, guestbook, me);
  const timedOutUntil = me && activeTimeoutEnd(guestbook, me);

  // Only subscribes if needed, to avoid a render whenever the last channel is stored.
  const remembered = useLastChannel(route.channelId === undefined ? communityId : undefined);
  const channel = chooseChannel(channels, {
    routed: route.channelId,
    remembered,
    isComplete: control !== undefined,
    isDesktop: useIsDesktop(),
  });
  useRememberChannel(tavrineChannelReadKey(communityId), channel?.idHex);
  // Memoised, because a new object would render the whole page again.
  const rights = useMemo(() => roleRights(control, me, channel), [control, me, channel]);
  const mayPost = useWriterBinding(community, channel?.idHex, me, control, guestbook.history);
  useMemberProfiles(members);
  useStreamAuthFor(community, channel);
  const wireKey = community && wireKeyForCommunity(community.idHex);
  useEffect(() => {
    if (wireKey) markWireFocused(wireKey);
  }, [wireKey]);

  return {
    communityId,
    me,
    owner: control?.ownerHex ?? community?.owner,
    community,
    name: control?.metadata?.name || (community?.name ?? ''),
    control,
    channels,
    channel,
    view: route.pane ?? 'channel',
    isDissolved,
    isExcluded,
    isStranded,
    timedOutUntil,
    pause,
    can: {
      ...rights,
      write: channel !== undefined && mayWriteAtAll({ me, isDissolved, isExcluded, isStranded, timedOutUntil }),
      post: mayPost,
    },
    members,
    nicknames: guestbook.nicknames,
    ...usePageNavigation(communityId),
  };
}

/** The guestbook state is valid until the next active time-out ends, so all active ones end at that time or later. */
function activeTimeoutEnd({ timeouts, validUntil = 0 }: GuestbookQuery, member: Pubkey): number | undefined {
  const until = timeouts?.get(member)?.until;
  return until !== undefined && until * 1000 >= validUntil ? until : undefined;
}

function usePageNavigation(communityId: string): Pick<CommunityPage, 'openChannel' | 'openPane' | 'openMessage'> {
  const navigate = useNavigate();
  const open = (place: Omit<TavrineRoute, 'kind' | 'communityId'>) => {
    const path = buildRoutePath({ kind: 'tavrine', communityId, ...place });
    void navigate(path, { replace: path === window.location.pathname });
  };
  return {
    openChannel: (channelId) => open({ channelId }),
    openPane: (pane) => open({ pane }),
    openMessage: (channelId, message) =>
      open({ channelId, threadRoot: commentRootEventId(message), messageId: message.id }),
  };
}

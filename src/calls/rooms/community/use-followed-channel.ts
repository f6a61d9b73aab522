import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { canJoinVoiceChannel } from '#src/community/protocol/rules/voice-access.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { isCommunityExcluded, joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunity, useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { kickedSince } from '#src/community/moderation/standing/community-removal-of.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import type { TavrineCallTarget } from '../../types.ts';
import { toastCallLeft } from '../toast-call-left.ts';
import { isBannedSinceJoin, type ReasonToLeave, reasonToLeave } from './reason-to-leave.ts';

/** During a change of keys, the channel can be missing for a moment. */
const GONE_AFTER_MS = 2_000;

/**
 * Returns the current state of the call's community and channel, including their latest keys. A user who may no longer
 * take part leaves the call.
 */
export function useFollowedChannel({ channel: joined, community: first }: TavrineCallTarget, onLeave: () => void) {
  const self = useCurrentUser().user?.pubkey;
  const entry = useCommunityListEntry(first.idHex);
  const isListRead = useCommunityList().data !== undefined;
  const community: Community = useCommunity(first.idHex) ?? first;
  const { data: control } = useControlState(community);
  const channels = useCommunityChannels(community);
  const { coalesced, timeouts } = useGuestbook(community);
  const isBlocked = useCommunityBlockedPredicate();
  const joinedMs = entry && joinedMsOf(entry);
  const found = channels.find(({ idHex }) => idHex === joined.idHex);
  const [channel, setChannel] = useState<CommunityChannel>(joined);
  if (found && found !== channel) setChannel(found);

  const reason = reasonToLeave({
    isBanned: isBannedSinceJoin(control, self, joinedMs),
    isKicked:
      self !== undefined &&
      kickedSince({ selfHex: self, ownerHex: control?.ownerHex, guestbook: coalesced?.get(self), addedAtMs: joinedMs }),
    isBlocked: isBlocked(first.idHex),
    isDissolved: typeof useCommunityDissolved(community).data === 'number',
    isMember: isListRead ? entry !== undefined && !isCommunityExcluded(entry) : undefined,
    hasChannel: control && found !== undefined,
    mayJoin: self === undefined || canJoinVoiceChannel(control, joined.idHex, channel.isPrivate, self),
  });
  const note = useEffectEvent((what: string) => syncLog('voice', `${first.idHex.slice(0, 8)} call sync: ${what}`));
  const room = channel.voice.room.pk;
  const isMoved = room !== joined.voice.room.pk;
  useEffect(() => {
    if (isMoved) note('the keys have changed, going on in another room');
  }, [room, isMoved]);
  const nameOf = useChannelNames();
  const leave = useEffectEvent((why: ReasonToLeave) => {
    note(`hanging up (${why})`);
    const text =
      why === 'may-not-join' ? 'mayNotJoin' : why === 'channel-gone' || why === 'blocked' ? 'gone' : 'noMember';
    const isOfChannel = why === 'may-not-join' || why === 'channel-gone';
    toastCallLeft(text, isOfChannel ? `#${nameOf(channel)}` : (control?.metadata?.name ?? community.name));
    onLeave();
  });
  useEffect(() => {
    if (!reason) return undefined;
    const isSure = reason === 'banned' || reason === 'kicked' || reason === 'blocked';
    const timer = setTimeout(() => leave(reason), isSure ? 0 : GONE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [reason]);
  return { community, channel, control, timeouts };
}

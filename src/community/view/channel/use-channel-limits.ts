import { denialOf } from '#src/community/sync/send/channel-denials.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '../community-page.ts';

/** What the user can't do in a channel, although they may write. */
export function useChannelLimits(channel: CommunityChannel | undefined) {
  const { control, me } = useCommunityPage();
  const denial = (act: Parameters<typeof denialOf>[3]) =>
    channel && me ? denialOf(control, channel.idHex, me, act) : undefined;
  return { fileRefusal: denial('attach'), noReactions: denial('react') !== undefined, threadRefusal: denial('reply') };
}

'use no memo';

import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { TypingIndicator } from '#src/chat/typing/typing-indicator.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useChannelTypers } from './use-channel-typers.ts';

/**
 * The users who are typing in the open channel. A separate component, because this changes far more often than the
 * channel.
 */
export function ChannelTypers({ messages }: { readonly messages: readonly TimelineMessage[] }) {
  const { channel, community, control } = useCommunityPage();
  const typers = useChannelTypers(community, channel, messages);
  // If a ban didn't change the community's keys, banned members can still send signals.
  return <TypingIndicator pubkeys={typers.filter((pubkey) => !control?.banned.has(pubkey as Pubkey))} />;
}

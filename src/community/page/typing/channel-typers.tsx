'use no memo';

import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { TypingIndicator } from '#src/chat/typing/typing-indicator.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useChannelTypers } from './use-channel-typers.ts';

/** Who types in the open channel. Its own component, since typing begins and ends far more often than the channel changes. */
export function ChannelTypers({ messages }: { readonly messages: readonly TimelineMessage[] }) {
  const { channel, community } = useCommunityPage();
  return <TypingIndicator pubkeys={useChannelTypers(community, channel, messages)} />;
}

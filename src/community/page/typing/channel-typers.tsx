'use no memo';

import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { TypingIndicator } from '#src/chat/typing/typing-indicator.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useChannelTypers } from './use-channel-typers.ts';

/** Who types in the open channel. Its own component, since typing begins and ends far more often than the channel changes. */
export function ChannelTypers({ messages }: { readonly messages: readonly TimelineMessage[] }) {
  const { channel, community, control } = useCommunityPage();
  const typers = useChannelTypers(community, channel, messages);
  // Where the community keeps its keys, whoever is banned can still signal.
  return <TypingIndicator pubkeys={typers.filter((pubkey) => !control?.banned.has(pubkey as Pubkey))} />;
}

import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { TypingSignal } from '#src/chat/typing/typing-rules.ts';
import { useStillTyping } from '#src/chat/typing/use-still-typing.ts';
import { useIsMember } from '#src/community/admin/presence/use-is-member.ts';
import { watchChannelTypers } from './watch-channel-typers.ts';

const NOBODY: readonly TypingSignal[] = [];

/** The users who are typing in the channel. Empty if the user has disabled their own typing signals. */
export function useChannelTypers(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  messages: readonly TimelineMessage[],
): readonly string[] {
  const { nostr } = useNostr();
  const self = useCurrentUser().user?.pubkey;
  const isOn = useSetting('dmTypingIndicators');
  const [heard, setHeard] = useState<{
    readonly channel: CommunityChannel;
    readonly signals: readonly TypingSignal[];
  }>();
  const isMember = useEffectEvent(useIsMember(community, self));
  useEffect(() => {
    if (!isOn || !community || !channel) return undefined;
    const view = { self, isMember: (pubkey: Pubkey) => isMember(pubkey) };
    const release = watchChannelTypers(nostr, community, channel, view, (signals) => setHeard({ channel, signals }));
    return () => {
      release();
      setHeard(undefined);
    };
  }, [nostr, community, channel, self, isOn]);
  return useStillTyping(heard && heard.channel === channel ? heard.signals : NOBODY, messages);
}

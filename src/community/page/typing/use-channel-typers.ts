import { useEffect, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { activeTypers, type TypingSignal } from '#src/chat/composer/typing/typing-rules.ts';
import { watchChannelTypers } from './watch-channel-typers.ts';

const NOBODY: readonly TypingSignal[] = [];

/** Who types in the channel now. Whoever keeps their own typing to themselves sees nobody else's. */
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
  useEffect(() => {
    if (!isOn || !community || !channel) return undefined;
    const release = watchChannelTypers(nostr, community, channel, self, (signals) => setHeard({ channel, signals }));
    return () => {
      release();
      setHeard(undefined);
    };
  }, [nostr, community, channel, self, isOn]);
  return useStillTyping(heard && heard.channel === channel ? heard.signals : NOBODY, messages);
}

/** A message ends its writer's signal for good, also when it is deleted at once. */
function useStillTyping(signals: readonly TypingSignal[], messages: readonly TimelineMessage[]): readonly string[] {
  const [ended, setEnded] = useState<ReadonlyMap<string, number>>(new Map());
  const open = signals.filter(({ date, pubkey }) => date > (ended.get(pubkey) ?? 0));
  const typing = activeTypers(open, messages);
  const over = open.filter(({ pubkey }) => !typing.includes(pubkey));
  if (over.length > 0) setEnded(new Map([...ended, ...over.map(({ date, pubkey }) => [pubkey, date] as const)]));
  return typing;
}

import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { lazyModule } from '#src/core/waves.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import type { ChannelSender } from '#src/community/sync/send/channel-sender.ts';
import { useTypingThrottle } from '#src/chat/typing/use-typing-throttle.ts';

const loadSignal = lazyModule('page', () => import('./send-typing-signal.ts'));

/** Returns a function to call while the member types. It limits how often signals are sent. */
export function useChannelTypingSender(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  messages: readonly TimelineMessage[],
): () => void {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const isOn = useSetting('dmTypingIndicators');
  const { data: state } = useControlState(community, false);
  const { history } = useGuestbook(state?.rankedRoster ? community : undefined, { poll: false });
  const maySignal = useTypingThrottle(messages, user?.pubkey, channel?.idHex);
  const signal = async (typing: Pick<ChannelSender, 'channel' | 'community' | 'state' | 'user'>, typedMs: number) => {
    const { sendTypingSignal } = await loadSignal();
    await sendTypingSignal(nostr, typing, history, typedMs);
  };
  return () => {
    if (!isOn || !user || !community || !channel || !maySignal()) return;
    signal({ channel, community, state, user }, nowMs()).catch(() => {}); // The next signal may succeed.
  };
}

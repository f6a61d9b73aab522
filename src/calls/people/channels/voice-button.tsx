import { Phone, PhoneCall } from 'lucide-react';
import { avBrokersOf } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { hasCalls } from '#src/chat/timeline/list/page/channel-traits.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { OngoingCall } from '../../provider/call-provider.tsx';
import { useVoiceBroker } from '../../signals/use-voice-token.ts';
import { useIsInCallOf } from '../use-is-in-call-of.ts';
import { useJoinVoice } from '../use-join-voice.ts';

const MESSAGES = messageDescriptorMap({
  join: { id: 'tavrinePage.header.joinVoice', defaultMessage: 'Join voice' },
  joined: { id: 'tavrinePage.header.inVoice', defaultMessage: 'In voice' },
});

/** The call button in a channel's header. */
export function VoiceButton() {
  const { channel, community, control, isDissolved, me, view } = useCommunityPage();
  const isIn = useIsInCallOf(channel);
  if (!me || !community || !channel || isDissolved || view !== 'channel' || !hasCalls(channel)) return null;
  // With ranked roles, calls start only in voice channels.
  if (control?.rankedRoster && channel.view !== 'voice' && !isIn) return null;
  return isIn ? <InVoice /> : <JoinButton community={community} channel={channel} />;
}

function InVoice() {
  const label = useAppIntl().formatMessage(MESSAGES.joined);
  return (
    <IconButton label={label} disabled className="text-success! opacity-100!">
      <PhoneCall />
    </IconButton>
  );
}

interface JoinButtonProps {
  readonly community: Community;
  readonly channel: CommunityChannel;
}

/** Finds a broker in advance, so that joining is fast. */
function JoinButton({ channel, community }: JoinButtonProps) {
  const { control } = useCommunityPage();
  const { data: broker } = useVoiceBroker(channel, avBrokersOf(control?.metadata));
  const join = useJoinVoice();
  return (
    <IconButton
      {...wayTo(OngoingCall)}
      label={useAppIntl().formatMessage(MESSAGES.join)}
      onClick={() => join(community, channel, broker ?? undefined)}
    >
      <Phone />
    </IconButton>
  );
}

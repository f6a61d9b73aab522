import { Phone } from 'lucide-react';
import { useContext } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import { hasCalls } from '#src/chat/timeline/list/page/channel-traits.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ChannelRowPartProps } from '#src/community/view/panes/page-parts.ts';
import { useVoiceActivity } from '../../context.ts';
import { channelCallPeople } from '../../signals/channel-call.ts';
import { useVoiceRoster } from '../../signals/use-voice-roster.ts';
import { Sign, VoiceTransportCounts } from '../badges.tsx';
import { useIsInCallOf } from '../use-is-in-call-of.ts';
import { RowButtons } from './row-buttons.tsx';

const IN_VOICE = { id: 'tavrinePage.header.inVoice', defaultMessage: 'In voice' };

/** The number of people in a channel's call, at the end of the channel's row. */
export function ChannelCallMark({ channel }: ChannelRowPartProps) {
  const { community } = useCommunityPage();
  const isIcon = useContext(OnlyIconsContext);
  const Counts = useIsInCallOf(channel) ? OwnCallCounts : CallCounts;
  if (!community || isIcon || !hasCalls(channel)) return null;
  return (
    <>
      <Counts community={community} channel={channel} />
      {/* Reserves space for the buttons, which are positioned over the row because a link can't contain buttons. */}
      <RowButtons community={community} channel={channel} draw={({ room }) => <span className={room} />} />
    </>
  );
}

interface CountsProps extends ChannelRowPartProps {
  readonly community: Community;
}

function CallCounts({ channel, community }: CountsProps) {
  const { members } = useCommunityPage();
  const { p2p, sfu } = channelCallPeople(useVoiceRoster(community, channel), members);
  return <VoiceTransportCounts p2p={p2p} sfu={sfu} />;
}

function OwnCallCounts({ channel, community }: CountsProps) {
  const { formatMessage } = useAppIntl();
  const { members } = useCommunityPage();
  const { p2p, sfu } = channelCallPeople(useVoiceRoster(community, channel), members, useVoiceActivity());
  return (
    <>
      <VoiceTransportCounts p2p={p2p} sfu={sfu} />
      <Sign label={formatMessage(IN_VOICE)}>
        <Phone className="size-3.5" />
      </Sign>
    </>
  );
}

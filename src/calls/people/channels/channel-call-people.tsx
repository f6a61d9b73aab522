import { useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import { hasCalls } from '#src/chat/timeline/list/page/channel-traits.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ChannelRowPartProps } from '#src/community/view/panes/page-parts.ts';
import { useVoiceActivity, type VoiceActivityValue } from '../../context.ts';
import { type ChannelCall, channelCallPeople } from '../../signals/channel-call.ts';
import { voiceTransportBadges } from '../../signals/other-calls.ts';
import type { VoiceRoster } from '../../signals/presence.ts';
import { useVoiceRoster } from '../../signals/use-voice-roster.ts';
import { useIsInCallOf } from '../use-is-in-call-of.ts';
import { useJoinVoice } from '../use-join-voice.ts';
import { useVoiceActions } from '../use-voice-actions.ts';
import { VoicePresenceList } from '../voice-presence-list.tsx';
import { VoiceMenuActionsContext } from '../voice-user-menu.tsx';
import { type RowButton, RowButtons } from './row-buttons.tsx';

/**
 * The people in a channel's call, below the channel's row. Also renders the row's buttons, which are positioned over
 * the row.
 */
export function ChannelCallPeople({ channel }: ChannelRowPartProps) {
  const { formatMessage } = useAppIntl();
  const { community, openChannel } = useCommunityPage();
  const isIcon = useContext(OnlyIconsContext);
  const People = useIsInCallOf(channel) ? PeopleAroundMe : PeopleInCall;
  const join = useJoinVoice();
  if (!community || isIcon || !hasCalls(channel)) return null;
  const draw = ({ does, icon: Icon, label, className }: RowButton) => (
    <IconButton
      label={formatMessage(label)}
      className={`size-6 ${className}`}
      onClick={() => (does === 'open' ? openChannel(channel.idHex) : join(community, channel))}
    >
      <Icon className="size-4" />
    </IconButton>
  );
  return (
    <>
      <span className="absolute inset-e-1 top-0 flex h-8 items-center touch:inset-e-0 touch:h-11">
        <RowButtons community={community} channel={channel} draw={draw} />
      </span>
      <People community={community} channel={channel} />
    </>
  );
}

interface PeopleProps extends ChannelRowPartProps {
  readonly community: Community;
  /** The live state of the room if the user is in this call. */
  readonly activity?: VoiceActivityValue;
}

/** Renders whenever someone speaks, but only for the user's own call. */
const PeopleAroundMe = (props: PeopleProps) => <PeopleInCall {...props} activity={useVoiceActivity()} />;

function PeopleInCall(props: PeopleProps) {
  const roster = useVoiceRoster(props.community, props.channel);
  const people = channelCallPeople(roster, useCommunityPage().members, props.activity);
  return people.participants.length > 0 && <ListedPeople {...props} people={people} roster={roster} />;
}

interface ListedPeopleProps extends PeopleProps {
  readonly people: ChannelCall;
  readonly roster: VoiceRoster;
}

function ListedPeople({ activity, channel, community, people, roster }: ListedPeopleProps) {
  const { members } = useCommunityPage();
  const inCall = new Set(people.participants);
  const isListed = ({ author }: { readonly author: Pubkey }) => inCall.has(author);
  const actions = useVoiceActions(community, channel, {
    present: roster.present.filter(isListed),
    otherTransport: roster.otherTransport.filter(isListed),
  });
  return (
    <VoiceMenuActionsContext value={actions}>
      <div className="ps-6">
        <VoicePresenceList
          {...people}
          members={new Set(members)}
          {...(activity && { speaking: activity.speakingPubkeys })}
          transports={voiceTransportBadges(roster)}
          canWatch={activity !== undefined}
        />
      </div>
    </VoiceMenuActionsContext>
  );
}

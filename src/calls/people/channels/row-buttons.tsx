import { MessageSquare, Phone, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { hasCalls } from '#src/chat/timeline/list/page/channel-traits.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useChannelCall } from '#src/community/view/channel/channel-calls.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';
import { useIsInCallOf } from '../use-is-in-call-of.ts';

const MESSAGES = messageDescriptorMap({
  openChat: { id: 'tavrinePage.channelRow.openChat', defaultMessage: 'Open chat' },
  joinCall: { id: 'tavrinePage.channelRow.joinCall', defaultMessage: 'Join call' },
  startCall: { id: 'tavrinePage.channelRow.startCall', defaultMessage: 'Start call' },
});

/** When a button is visible, and the space that it takes in the row. */
const SEEN = {
  always: { className: 'touch:size-11', room: 'w-6 flex-none touch:w-11' },
  /** Only while the row is hovered or focused; always on touch screens. */
  here: {
    className:
      'opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 touch:size-11 touch:opacity-100',
    room: 'hidden w-6 flex-none group-focus-within/row:block group-hover/row:block touch:block touch:w-11',
  },
  hereByMouse: {
    className: 'opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 touch:hidden',
    room: 'hidden w-6 flex-none group-focus-within/row:block group-hover/row:block touch:hidden',
  },
} as const;

export interface RowButton {
  readonly does: 'open' | 'join';
  readonly icon: LucideIcon;
  readonly label: (typeof MESSAGES)[keyof typeof MESSAGES];
  readonly className: string;
  readonly room: string;
}

export interface RowButtonsProps {
  readonly community: Community;
  readonly channel: CommunityChannel;
  readonly draw: (button: RowButton) => ReactNode;
}

/** The buttons of a channel's row. */
export function RowButtons(props: RowButtonsProps) {
  const { isDissolved, me } = useCommunityPage();
  if (!me || isDissolved || !hasCalls(props.channel)) return null;
  return (
    <>
      {props.channel.view === 'voice' && <ChatButton {...props} />}
      <CallButton {...props} />
    </>
  );
}

/** Needed because pressing a voice channel's row joins its call. */
function ChatButton({ channel, community, draw }: RowButtonsProps) {
  const { channel: open, view } = useCommunityPage();
  const isUnread = useCommunityUnread().byChannel.has(channel.idHex);
  const { isTavrineChannelMuted } = useMutes();
  if (view === 'channel' && open?.idHex === channel.idHex) return null;
  const isNews = isUnread && !isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, community.idHex, channel.idHex);
  return draw({ does: 'open', icon: MessageSquare, label: MESSAGES.openChat, ...SEEN[isNews ? 'always' : 'here'] });
}

function CallButton({ channel, community, draw }: RowButtonsProps) {
  const { control, members } = useCommunityPage();
  const isIn = useIsInCallOf(channel);
  const isOccupied = useChannelCall(community, channel, members).inCall.length > 0;
  // With ranked roles, calls start only in voice channels, whose rows join when pressed.
  const isOffered = !control?.rankedRoster || (isOccupied && channel.view !== 'voice');
  if (!isOffered || isIn) return null;
  const label = isOccupied ? MESSAGES.joinCall : MESSAGES.startCall;
  return draw({ does: 'join', icon: Phone, label, ...SEEN[isOccupied ? 'always' : 'hereByMouse'] });
}

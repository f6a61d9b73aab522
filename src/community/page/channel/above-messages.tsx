import { StageSlots } from '#src/chat/timeline/room/stage-slots.tsx';
import { SelectionBar } from '#src/community/features/choosing/selection-bar.tsx';
import { MovedAway, type MovedAwayProps, Subtopics } from '#src/community/features/topics/topic-strips.tsx';
import { EventsBar } from '../calendar/events-bar.tsx';
import { ChannelLimits } from './channel-limits.ts';
import { PinnedMessages, type PinnedMessagesProps } from '../pins/pinned-messages.tsx';

/** Everything between a channel's header and its messages. */
export const AboveMessages = ({ messages, openedById }: MovedAwayProps & PinnedMessagesProps) => (
  <>
    <ChannelLimits />
    <SelectionBar />
    <StageSlots />
    <Subtopics />
    <EventsBar />
    <PinnedMessages openedById={openedById} />
    <MovedAway messages={messages} />
  </>
);

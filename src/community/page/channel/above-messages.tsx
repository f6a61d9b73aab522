import { StageSlots } from '#src/chat/timeline/room/stage-slots.tsx';
import { SelectionBar } from '#src/community/features/choosing/selection-bar.tsx';
import { MovedAway, Subtopics } from '#src/community/features/topics/topic-strips.tsx';
import { EventsBar } from '../calendar/events-bar.tsx';
import { PinnedMessages, type PinnedMessagesProps } from '../pins/pinned-messages.tsx';

/** Between the header of a channel and its messages. */
export const AboveMessages = (props: PinnedMessagesProps) => (
  <>
    <SelectionBar />
    <StageSlots />
    <Subtopics />
    <EventsBar />
    <PinnedMessages {...props} />
    <MovedAway {...props} />
  </>
);

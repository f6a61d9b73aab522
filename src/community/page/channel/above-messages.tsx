import { StageSlots } from '#src/chat/timeline/room/stage-slots.tsx';
import { EventsBar } from '../calendar/events-bar.tsx';
import { PinnedMessages, type PinnedMessagesProps } from '../pins/pinned-messages.tsx';

/** Between the header of a channel and its messages. */
export const AboveMessages = (props: PinnedMessagesProps) => (
  <>
    <StageSlots />
    <EventsBar />
    <PinnedMessages {...props} />
  </>
);

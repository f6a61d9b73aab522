import { useLayoutEffect } from 'react';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { CalendarEventsBar } from '#src/chat/timeline/panels/events/calendar-events-bar.tsx';
import type { CalendarEntry } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isForum } from '#src/community/view/forum-channels.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { channelCalendarOf } from '#src/community/view/transport/channel-calendar.ts';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';

/** The events of the open channel, between its header and the conversation. */
export function EventsBar() {
  const state = useChannelTools();
  const { channel, me } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  const setTools = state?.[1];
  const channelId = channel?.idHex;
  // A layout effect, so that the next channel never shows this one's bar.
  useLayoutEffect(() => () => setTools?.((tools) => ({ ...tools, areEventsOpen: false })), [channelId, setTools]);
  if (!state || !setTools || isForum(channel)) return null;
  const [{ areEventsOpen = false }, , source] = state;
  const calendar = channelCalendarOf(source);
  const remove = async (event: CalendarEntry) => {
    try {
      await calendar.remove(event);
    } catch (error) {
      toast({ title: (error as Error).message, variant: 'destructive' });
    }
  };
  return (
    <CalendarEventsBar
      open={areEventsOpen}
      calendar={calendar}
      viewer={me}
      onClose={() => setTools((tools) => ({ ...tools, areEventsOpen: false }))}
      onCreate={() => openDialog({ kind: 'event', calendar })}
      onEdit={(editing) => openDialog({ kind: 'event', calendar, editing })}
      onDelete={(event) => void remove(event)}
    />
  );
}

// What the conversation of a channel tells its header, whose menus come later.
import { createContext, useContext } from 'react';
import type { ChannelCalendarSource } from '#src/community/sync/view/transport/channel-calendar.ts';

export interface ChannelPlace {
  readonly calendarSource: ChannelCalendarSource;
  readonly showsEvents: boolean;
  readonly showEvents: (shown: boolean) => void;
}

/** Nothing over a pane. */
export const ChannelPlaceContext = createContext<ChannelPlace | undefined>(undefined);

export const useChannelPlace = (): ChannelPlace | undefined => useContext(ChannelPlaceContext);

// What stands around the messages of the open channel: its pins, its events and the search. Their code comes with the rest of the page.
import { createContext, useContext, type Dispatch, type SetStateAction } from 'react';
import type { ConversationProps } from '#src/chat/conversation/types.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { ChannelCalendarSource } from '../transport/channel-calendar.ts';
import type { ChannelSearch } from './search-types.ts';

export interface ChannelTools {
  /** What the pins add to the messages. */
  readonly pinning?: Pick<TimelineTransport, 'isPinned' | 'togglePin'>;
  readonly messageLook?: ConversationProps['messageLook'];
  readonly hasPins?: boolean;
  readonly arePinsOpen?: boolean;
  readonly areEventsOpen?: boolean;
  readonly search?: ChannelSearch | undefined;
}

type ChannelToolsState = readonly [
  tools: ChannelTools,
  setTools: Dispatch<SetStateAction<ChannelTools>>,
  calendar: ChannelCalendarSource,
];

/** Missing where no channel is open. */
export const ChannelToolsContext = createContext<ChannelToolsState | undefined>(undefined);

export const useChannelTools = (): ChannelToolsState | undefined => useContext(ChannelToolsContext);

// What stands around the messages of the open channel: its pins, its events and the search. Their code comes with the rest of the page.
import { createContext, useContext, type Dispatch, type SetStateAction } from 'react';
import type { ConversationProps, ConversationThreads } from '#src/chat/conversation/types.ts';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { ChannelSpan } from '../reading/channel-pager.ts';
import type { ChannelFocus } from '../reading/use-channel-rows.ts';
import type { ChannelCalendarSource } from '../transport/channel-calendar.ts';
import type { ChannelSearch } from './search-types.ts';

/** Messages that staff have put under other topics than their own. */
export interface PlacedMessages {
  /** Of the channel: the messages that stand in it now, and what can be done with each where it was written. */
  readonly transportOf: (
    own: TimelineTransport,
    span: ChannelSpan | undefined,
    focus: ChannelFocus,
  ) => TimelineTransport;
  /** Those that came from elsewhere, with their threads. */
  readonly arrived: readonly TimelineMessage[];
}

interface ShownSpan {
  /** The first unread message. */
  readonly dividerId: string | undefined;
  readonly hasOlder: boolean;
  readonly loadOlder: TimelineTransport['loadOlder'];
}

/** Says what stands around each of these messages; nothing when none of them has anything around it. */
export type AroundMessages = (
  messages: readonly TimelineMessage[],
  span: ShownSpan,
) => ConversationProps['aroundMessage'];

/** What has happened outside the channel and is told in it. */
export interface ChannelHappenings {
  /** Those that stand among these messages. */
  readonly entriesAmong: (
    messages: readonly TimelineMessage[],
    span: ChannelSpan | undefined,
    hasOlder: boolean,
  ) => readonly DrawnEntry[];
  /** When there are older ones than the messages. */
  readonly paging: Pick<TimelineTransport, 'hasMore' | 'loadOlder'> | undefined;
  /** They have threads like messages. */
  readonly roots: readonly TimelineMessage[];
  readonly lookOf: ConversationThreads['lookOf'];
}

export interface ChannelTools {
  readonly happenings?: ChannelHappenings | undefined;
  readonly aroundMessages?: AroundMessages | undefined;
  readonly placed?: PlacedMessages | undefined;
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

// State shared by the tools around the open channel's messages: pins, events and search. Their code is loaded after the
// conversation.
import { createContext, useContext, type Dispatch, type SetStateAction } from 'react';
import type { ConversationProps, ConversationThreads } from '#src/chat/conversation/types.ts';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { ChannelSpan } from '../reading/channel-pager.ts';
import type { ChannelFocus } from '../reading/use-channel-rows.ts';
import type { ChannelCalendarSource } from '../transport/channel-calendar.ts';
import type { ChannelSearch } from './search-types.ts';

/** Messages that staff have moved to another topic. */
export interface MovedMessages {
  /**
   * Returns a transport for the messages that are currently in the channel. Actions on a message apply to the channel
   * in which it was written.
   */
  readonly transportOf: (
    base: TimelineTransport,
    span: ChannelSpan | undefined,
    focus: ChannelFocus,
  ) => TimelineTransport;
  /** Messages moved here from other channels, with their threads. */
  readonly arrived: readonly TimelineMessage[];
}

interface ShownSpan {
  /** Id of the first unread message. */
  readonly dividerId: string | undefined;
  readonly hasOlder: boolean;
  readonly loadOlder: TimelineTransport['loadOlder'];
}

/** Determines what to render around each of these messages; `undefined` if there is nothing. */
export type AroundMessages = (
  messages: readonly TimelineMessage[],
  span: ShownSpan,
) => ConversationProps['aroundMessage'];

/** Events from outside the channel that are shown in it, such as those of a repository. */
export interface ChannelHappenings {
  /** The entries for the time range of these messages. */
  readonly entriesAmong: (
    messages: readonly TimelineMessage[],
    span: ChannelSpan | undefined,
    hasOlder: boolean,
  ) => readonly DrawnEntry[];
  /** Set if there are older entries than the loaded messages. */
  readonly paging: Pick<TimelineTransport, 'hasMore' | 'loadOlder'> | undefined;
  /** Entries that can have threads, like messages. */
  readonly roots: readonly TimelineMessage[];
  readonly overridesOf: ConversationThreads['overridesOf'];
}

export interface ChannelTools {
  readonly happenings?: ChannelHappenings | undefined;
  readonly aroundMessages?: AroundMessages | undefined;
  readonly moved?: MovedMessages | undefined;
  /** Pin actions for the messages. */
  readonly pinning?: Pick<TimelineTransport, 'isPinned' | 'togglePin'>;
  /** What the user can't do in the channel, although they may write. */
  readonly limits?: Pick<TimelineTransport, 'noReactions' | 'threadRefusal'>;
  /** Why the user can't attach files. */
  readonly fileRefusal?: string | undefined;
  readonly messageExtras?: ConversationProps['messageExtras'];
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

/** `undefined` if no channel is open. */
export const ChannelToolsContext = createContext<ChannelToolsState | undefined>(undefined);

export const useChannelTools = (): ChannelToolsState | undefined => useContext(ChannelToolsContext);

import type { ReactNode } from 'react';
import type { TimelineMessage } from '../fold/types.ts';

/** One item of the timeline's list. Ids are unique; `createdAt` is in Unix seconds. */
export type TimelineEntry = ChatEntry | DrawnEntry;

interface EntryBase {
  readonly id: string;
  readonly createdAt: number;
}

export interface ChatEntry extends EntryBase {
  readonly type: 'chat';
  readonly message: TimelineMessage;
}

/** Any entry that isn't a message. The host provides its render function. */
export interface DrawnEntry extends EntryBase {
  /** Only messages have a type. */
  readonly type?: undefined;
  /** The entry is hidden from readers who have muted this person. */
  readonly author: string;
  /** Must be the same function until the row changes: a new function renders the row again. */
  readonly draw: () => ReactNode;
}

/** A row as it is rendered. The scroll position is anchored to its key. */
export type TimelineRenderItem = { readonly key: string } & (
  | { readonly type: 'date'; readonly ts: number }
  | { readonly type: 'unread' | 'rotation' | 'gap' }
  | {
      readonly type: 'flood';
      readonly msgs: readonly TimelineMessage[];
      readonly authors: number;
      readonly reason: 'flood' | 'paused' | 'ruled' | 'doubtful';
    }
  /** A continuation is rendered without avatar and name. */
  | { readonly type: 'message'; readonly msg: TimelineMessage; readonly continuation: boolean }
  | { readonly type: 'entry'; readonly entry: DrawnEntry }
);

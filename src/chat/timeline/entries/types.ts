import type { ReactNode } from 'react';
import type { TimelineMessage } from '../fold/types.ts';

/** One item of the list that the timeline shows. No two have the same id; `createdAt` is in unix seconds. */
export type TimelineEntry = ChatEntry | DrawnEntry;

interface EntryBase {
  readonly id: string;
  readonly createdAt: number;
}

export interface ChatEntry extends EntryBase {
  readonly type: 'chat';
  readonly message: TimelineMessage;
}

/** Anything but a message. Its host knows what it is, and brings it ready to draw. */
export interface DrawnEntry extends EntryBase {
  /** Only messages have one. */
  readonly type?: undefined;
  /** Whoever has muted this person doesn't see it. */
  readonly author: string;
  /** The same function for as long as nothing about the row changes: for another one it draws again. */
  readonly draw: () => ReactNode;
}

/** A row as it is drawn. Its key is also what the scroll position is anchored to. */
export type TimelineRenderItem = { readonly key: string } & (
  | { readonly type: 'date'; readonly ts: number }
  | { readonly type: 'unread' | 'rotation' | 'gap' }
  | {
      readonly type: 'flood';
      readonly msgs: readonly TimelineMessage[];
      readonly authors: number;
      readonly reason: 'flood' | 'paused' | 'ruled' | 'doubtful';
    }
  /** A continuation is drawn without avatar and name. */
  | { readonly type: 'message'; readonly msg: TimelineMessage; readonly continuation: boolean }
  | { readonly type: 'entry'; readonly entry: DrawnEntry }
);

import { createContext, useContext } from 'react';
import type { CommunityUnread } from './use-tavrine-unread.ts';

export interface PageUnread extends CommunityUnread {
  readonly markAllRead: () => void;
}

/** A separate context, because it changes with every message. */
export const CommunityUnreadContext = createContext<PageUnread>({
  byChannel: new Map(),
  markRead: () => {},
  markAllRead: () => {},
});

export const useCommunityUnread = (): PageUnread => useContext(CommunityUnreadContext);

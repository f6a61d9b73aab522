import { createContext, useContext } from 'react';
import type { CommunityUnread } from './use-tavrine-unread.ts';

export interface PageUnread extends CommunityUnread {
  readonly markAllRead: () => void;
}

/** Apart from the rest of the page, since it changes with the messages. */
export const CommunityUnreadContext = createContext<PageUnread>({
  byChannel: new Map(),
  markRead: () => {},
  markAllRead: () => {},
});

export const useCommunityUnread = (): PageUnread => useContext(CommunityUnreadContext);

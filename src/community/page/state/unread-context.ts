import { createContext, useContext } from 'react';
import type { CommunityUnread } from '#src/community/sync/view/unread/use-tavrine-unread.ts';

/** Apart from the rest of the page, since it changes with every message. */
export const CommunityUnreadContext = createContext<CommunityUnread>({
  byChannel: new Map(),
  markRead: () => {},
  getLastRead: () => 0,
});

export const useCommunityUnread = (): CommunityUnread => useContext(CommunityUnreadContext);

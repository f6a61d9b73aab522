import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { DmConversationKey } from '../types.ts';

let unread: readonly DmConversationKey[] = [];
const changes = new Listeners();

/** Where somebody whom the person knows has written something that is unread, the newest first. Requests don't count. */
export const useUnreadDms = (): readonly DmConversationKey[] => useSyncExternalStore(subscribe, () => unread);

export const useHasUnreadDms = (): boolean => useSyncExternalStore(subscribe, () => unread.length > 0);

/** From the one service that looks for them, for all places that show it. */
export function setUnreadDms(next: readonly DmConversationKey[]): void {
  if (next.join(' ') === unread.join(' ')) return;
  unread = next;
  changes.notify();
}

const subscribe = (listener: () => void): Release => changes.subscribe(listener);

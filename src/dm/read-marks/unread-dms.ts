import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { DmConversationKey } from '../types.ts';

let unread: readonly DmConversationKey[] = [];
const changes = new Listeners();

/** Conversations with unread messages from known people, newest first. Message requests don't count. */
export const useUnreadDms = (): readonly DmConversationKey[] => useSyncExternalStore(subscribe, () => unread);

export const useHasUnreadDms = (): boolean => useSyncExternalStore(subscribe, () => unread.length > 0);

/** Called by the one service that computes them, for all components that show them. */
export function setUnreadDms(next: readonly DmConversationKey[]): void {
  if (next.join(' ') === unread.join(' ')) return;
  unread = next;
  changes.notify();
}

const subscribe = (listener: () => void): Release => changes.subscribe(listener);

import { useEffect, useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { getSyncTopicState, subscribeSyncTopic, wantSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import type { SyncPriority, SyncTopicState } from '#src/core/sync/types.ts';

/** Keeps a topic of the background sync up to date while the component is mounted. */
export function useSyncTopic(topic: string | undefined, priority: SyncPriority = 'visible'): SyncTopicState {
  useEffect(() => (topic ? wantSyncTopic(topic, priority) : undefined), [topic, priority]);
  return useSyncTopicState(topic);
}

export const useSyncTopicState = (topic: string | undefined): SyncTopicState =>
  useSyncExternalStore(
    (listener): Release => (topic ? subscribeSyncTopic(topic, listener) : () => {}),
    () => getSyncTopicState(topic ?? ''),
  );
